/*
 * Builds a throwaway data root on disk and points this process at it, so that code under test
 * reads real files. The files come first, then the environment and root state, and last the owner
 * cache is dropped. Hold the result with `using`: disposal restores the environment and deletes
 * the folder, but leaves the root state for the next call to set anew.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { vi } from 'vitest';
import type { SavedModel } from '../../shared/models/saved-model.ts';
import { invalidateRootOwnerCache } from '../accounts/index.ts';
import { locateArtifact, OWNER_FILE, type RootOwnerRecord, setRootState } from '../roots/index.ts';

export const RELAY = 'https://relay.quorvel.example/v1';

export interface ProfileFiles {
  distribution?: 'online' | 'offline';
  /** The `model` block of `config.yaml`. */
  model?: Record<string, string>;
  env?: Record<string, string>;
  library?: Partial<SavedModel>[];
  /** Manual credentials for DeepSeek. */
  credentials?: object[];
  owner?: RootOwnerRecord;
}

/** A data root with a default profile as the engine and the user leave it; this process has opened it. */
export function openProfile(files: ProfileFiles = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'quorvel-cloud-'));
  const home = join(folder, 'home');
  mkdirSync(home);
  // Everything is written as JSON, `config.yaml` too, since YAML parsers read JSON's syntax.
  const write = (name: string, content: unknown) => writeFileSync(join(home, name), JSON.stringify(content));

  // Lands beside `home`, in the folder that is passed on as the application's.
  write('../package.json', { quorvelDistribution: { schemaVersion: 1, distribution: files.distribution ?? 'online' } });
  locateArtifact({ application: folder, resources: folder });
  write('config.yaml', { model: files.model ?? {} });
  write(
    'models.json',
    (files.library ?? []).map((row, index) => ({ id: `row-${index}`, baseUrl: '', ...row })),
  );
  write('auth.json', { credential_pool: { deepseek: files.credentials ?? [] } });
  if (files.owner) write(OWNER_FILE, files.owner);
  // The identity address stays on this machine, so no test reaches a real service. `files.env` is
  // spread last and can override either default.
  const env = { QUORVEL_IDENTITY_URL: 'http://127.0.0.1:9', QUORVEL_NEWAPI_BASE_URL: RELAY, ...files.env };
  const lines = Object.entries(env).map(([key, value]) => `${key}=${value}\n`);
  writeFileSync(join(home, '.env'), lines.join(''));

  vi.stubEnv('OSTREL_HOME', home);
  vi.stubEnv('QUORVEL_INSTALL_HOME', home);
  setRootState({
    decision: { root: home, kind: 'legacy', reason: 'unowned', ensureGuest: false, dropPointer: false },
    legacyRoot: home,
    pointerFile: join(folder, 'pointer.json'),
    upgradeAdoptionPending: false,
  });
  // Without this an owner cached from an earlier profile could still be taken for this root's.
  invalidateRootOwnerCache();
  return {
    home,
    [Symbol.dispose]() {
      vi.unstubAllEnvs();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
