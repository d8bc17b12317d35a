import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { profileHome } from '../profile-paths/index.ts';
import { workerEnvironment } from './workers.ts';

vi.mock('../cloud/index.ts', () => ({
  managedRelayEnv: (profile: string) => (profile === 'own' ? null : {}),
  injectManagedRuntimeSnapshot: (env: NodeJS.ProcessEnv) => Object.assign(env, { RELAY: 'token' }),
}));

const home = mkdtempSync(join(tmpdir(), 'quorvel-workers-'));
afterAll(() => rmSync(home, { recursive: true }));

test.each([
  [[null, 'default'], 'token', undefined],
  [['default', 'second'], 'token', undefined],
  [['own'], undefined, 'hush'],
  [['own', 'default'], undefined, undefined],
  [[], undefined, undefined],
])('workers %j get no credential that is another’s', async (assignees, relay, vault) => {
  vi.stubEnv('OSTREL_HOME', home);
  mkdirSync(profileHome('own'), { recursive: true });
  const command = [process.execPath, '-e', 'console.log("VAULT_KEY=hush")'];
  writeFileSync(join(profileHome('own'), 'config.yaml'), JSON.stringify({ secrets: { command } }));
  const { env } = await workerEnvironment(assignees, 'default');
  expect([env.RELAY, env.VAULT_KEY]).toEqual([relay, vault]);
});
