/*
 * Asks a remote engine for its home folder and its version, both read from one status reply whose
 * path depends on the kind of service. Nothing is kept between calls, and a failed request reaches
 * the caller.
 */
import { fieldsOf } from '../../../shared/record.ts';
import { type RemoteRequestConfig, remoteRestService } from './address.ts';
import { remoteRequestJson } from './request.ts';
import { type Fields, trimmed } from './values.ts';

async function remoteStatus(config: RemoteRequestConfig): Promise<Fields> {
  const path = remoteRestService(config) === 'api-server' ? '/health' : '/api/status';
  return fieldsOf(await remoteRequestJson(config, path, { timeoutMs: 30_000 }));
}

/** Empty for an API server, which doesn't tell. */
export async function remoteGetOstrelHome(config: RemoteRequestConfig): Promise<string> {
  // Decided before the status is asked for, which saves a request.
  if (remoteRestService(config) === 'api-server') return '';
  const { ostrel_home, home } = await remoteStatus(config);
  return trimmed(ostrel_home, home);
}

/** As the engine's own `--version` begins. */
export async function remoteGetOstrelVersion(config: RemoteRequestConfig): Promise<string | null> {
  // A reply without a version gives null, not a bare "Ostrel ".
  const version = trimmed((await remoteStatus(config)).version);
  return version ? `Ostrel ${version}` : null;
}
