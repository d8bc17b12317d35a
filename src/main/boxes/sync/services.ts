/*
 * Works out which of a box's services can be applied now and gathers what they need. Refused
 * services and those awaiting consent drop out first, the local packages are then prepared side by
 * side, and the secrets come last. Progress goes through run.mcpRows, so showServices must have
 * set the rows before prepareServices can show a change in them. run.failure.parts moves along
 * with the work, so that a failure is put down to the features whose services were in hand.
 */
import { join } from 'node:path';
import type { BoxMcpRow } from '../../../shared/boxes/snapshot.ts';
import { textOf } from '../../../shared/record.ts';
import { profileOwnership } from '../../box-manifest/index.ts';
import { fileBytes } from '../../shared-files/index.ts';
import { servicePart } from '../consent/offers.ts';
import { serviceRefusal } from '../consent/refusals.ts';
import { prepareMcpPackage } from '../packages/prepare.ts';
import { provenOwners } from '../planner/secret-lines.ts';
import type { BoxSecrets } from '../planner/secret-stage.ts';
import { CONSENT_NEEDED, type McpDeferral, type PreparedMcpPackage } from '../planner/types.ts';
import { check } from '../wire/fields.ts';
import { type BoxMcpServer, ENGINE_PYTHON, parseMcpSecrets } from '../wire/mcp-servers.ts';
import { boxOrigin } from '../wire/protocol.ts';
import type { ReadBox } from './read-box.ts';
import { partsServedBy, patienceOf, type Run } from './run.ts';

/** The engines restart once for the models and whatever service is ready by then. */
const PATIENCE_MS = 15_000;

/**
 * A service can stand in both lists: its package is ready before its secret turns out to be
 * missing.
 */
interface PreparedServices {
  prepared: PreparedMcpPackage[];
  deferredMcp: McpDeferral[];
  secrets: BoxSecrets;
}

/**
 * The rows stay on the run even when nobody is told, since fail() builds its snapshot from them.
 * The listener gets a clone and can't alter them.
 */
export function showServices(run: Run, { box }: ReadBox, rows: BoxMcpRow[]): void {
  run.mcpRows = rows;
  if (run.current()) run.request.onMcpProgress?.(box.serialNumber, structuredClone(rows));
}

/** Packages and secrets. A service that can't be prepared is deferred alone; nothing when a preparation was cut off. */
export async function prepareServices(
  run: Run,
  read: ReadBox,
  servers: BoxMcpServer[],
): Promise<PreparedServices | undefined> {
  const { artifact, identityRoot, pythonPath } = run.request;
  const { box, deviceId, questions } = read;
  const source = {
    artifact,
    identityRoot,
    pythonPath,
    deviceId,
    boxAddress: boxOrigin(box.address),
    boxSerialNumber: box.serialNumber,
  };
  const prepared: PreparedMcpPackage[] = [];
  const deferredMcp: McpDeferral[] = [];

  function change(names: string[], news: Partial<BoxMcpRow>): void {
    const rows = run.mcpRows ?? [];
    showServices(
      run,
      read,
      rows.map((row) => (names.includes(row.name) ? { ...row, ...news } : row)),
    );
  }

  // Clears the stage as well, or the row would go on showing the step it had reached.
  function defer(name: string, code: string): void {
    deferredMcp.push({ name, code });
    change([name], { state: 'unavailable', code, stage: undefined });
  }

  for (const server of servers) {
    const [refusal, question] = [serviceRefusal(server), questions.get(servicePart(server.name))];
    if (refusal) defer(server.name, refusal);
    else if (question) {
      // Not through defer(): the row has to stay 'pending' with its question, and fail() lets this
      // stage stand as it is.
      deferredMcp.push({ name: server.name, code: CONSENT_NEEDED });
      change([server.name], { state: 'pending', stage: 'awaiting-consent', question });
    }
  }
  // Services deferred later are still in here, so the steps below look at deferredMcp again.
  const admitted = servers.filter(({ name }) => !deferredMcp.some((it) => it.name === name));

  const local = admitted.filter((it) => it.type === 'local');
  run.failure.parts = partsServedBy(local.map(({ name }) => name));
  // The request can shorten this wait but not lengthen it: a patienceMs of 3000 gives 3 seconds,
  // one of 30000 still gives 15.
  const waitFor = patienceOf(run, PATIENCE_MS);
  let isWaiting = true;
  const results = await Promise.all(
    local.map(async ({ name, command, requires, package: published }) => {
      if (command !== ENGINE_PYTHON) return { status: 'failed', code: 'mcp-config-failed' } as const;
      const onProgress = (stage: BoxMcpRow['stage']) => isWaiting && change([name], { stage });
      // This object also names the work, so a changed package, address or interpreter gives
      // another name. The signal and the callbacks belong to one run and stay out of it.
      const request = { ...source, name, requires, package: published };
      const { current } = run.request;
      const result = await waitFor(JSON.stringify(request), (signal) =>
        prepareMcpPackage({ ...request, onProgress, signal, current }),
      );
      return result ?? ({ status: 'late', code: 'mcp-package-late' } as const);
    }),
  );
  // A late package may go on after this, and its progress must not put a stage back on a row that
  // is already marked late.
  isWaiting = false;
  // Promise.all keeps the order of local, so the index leads back to the name.
  for (const [index, result] of results.entries()) {
    const name = local[index]?.name ?? '';
    if (!run.current()) return undefined;
    if (result.status === 'ready') prepared.push(result.prepared);
    else if ('code' in result) defer(name, result.code);
    else return undefined;
  }

  const withSecrets = admitted.filter(({ secretEnv }) => secretEnv.length > 0).map(({ name }) => name);
  run.failure.parts = partsServedBy(withSecrets);
  const variables = wantedVariables(run, servers, admitted);
  const revision = textOf(read.raw.mcpSecretsRevision);
  const stored = storedVariables(run, box.serialNumber, revision);
  // This also holds when no variable is wanted, so a box without secrets in use is not asked for
  // them.
  if (variables.every((variable) => stored.includes(variable))) return { prepared, deferredMcp, secrets: { revision } };

  change(
    withSecrets.filter((name) => !deferredMcp.some((it) => it.name === name)),
    { stage: 'fetching-secrets' },
  );
  const values = await fetchSecrets(read, revision, variables);
  // fetchSecrets swallows an abort like any other error. Without this check a cancelled run would
  // look like a box that keeps its secrets back.
  check(run.current(), 'cancelled');
  if (values) return { prepared, deferredMcp, secrets: { revision, values } };
  // What is stored under the same revision still serves. If .env holds a token of 'r1' and the box
  // now says 'r2', stored lacks it and its service is deferred, while one with an empty secretEnv
  // passes.
  for (const { name, secretEnv } of admitted) {
    const isLeft = !deferredMcp.some((it) => it.name === name);
    if (isLeft && !secretEnv.every((variable) => stored.includes(variable))) defer(name, 'mcp-secrets-unavailable');
  }
  return { prepared, deferredMcp, secrets: { revision } };
}

/** Nothing when the box doesn't give them out, which concerns only the services that need one. */
async function fetchSecrets({ fetch }: ReadBox, revision: string, variables: string[]) {
  if (!revision) return undefined;
  try {
    return parseMcpSecrets(await fetch('/api/v1/mcp-secrets'), revision, variables);
  } catch {
    return undefined; // Said at the services' rows.
  }
}

/** Also those that older settings of a service go on with while its new ones stay out. */
function wantedVariables({ request }: Run, servers: BoxMcpServer[], admitted: BoxMcpServer[]): string[] {
  // Taken from refused and waiting services too, because their earlier settings may still use a
  // secret.
  const published = new Set(servers.flatMap(({ secretEnv }) => secretEnv));
  const { secrets = [] } = profileOwnership(request.identityRoot, request.profileDir);
  const used = secrets.flatMap(({ variable }) => (published.has(variable) ? variable : []));
  return [...new Set([...admitted.flatMap(({ secretEnv }) => secretEnv), ...used])];
}

/** A record counts only while its line stands: a secret that somebody deleted is fetched again. */
function storedVariables({ request: { identityRoot, profileDir } }: Run, serial: string, revision: string): string[] {
  const env = fileBytes(join(profileDir, '.env'))?.toString('utf8') ?? '';
  return provenOwners(env, profileOwnership(identityRoot, profileDir).secrets)
    .filter((owner) => owner.boxSerialNumber === serial && owner.revision === revision)
    .map(({ variable }) => variable);
}
