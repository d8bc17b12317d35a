import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setOstrelHomeOverride, validateOstrelHome } from './engine-home-choice.ts';
import { createVersionCache } from './engine-version.ts';
import { hasApiKey } from './has-credential.ts';
import { checkInstallStatus } from './status.ts';

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'install-status-'));
  vi.stubEnv('OSTREL_HOME', home);
  vi.stubEnv('QUORVEL_INSTALL_HOME', '');
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true, force: true });
});

function write(path: string, text = ''): void {
  mkdirSync(join(home, path, '..'), { recursive: true });
  writeFileSync(join(home, path), text);
}

test.each([
  ['nothing set up', '', '', false],
  ['a key for the provider', 'model: {provider: openai, default: m}', 'OPENAI_API_KEY=x', true],
  ['an empty one', 'model: {provider: openai, default: m}', 'OPENAI_API_KEY=', false],
  ['a model on this machine', 'model: {provider: custom, default: m, base_url: "http://127.0.0.1:1/v1"}', '', true],
  [
    'a server that asks for no key',
    `model: {provider: "custom:mine", default: m, base_url: "https://mine.invalid/v1"}
custom_providers: [{name: mine, base_url: "https://mine.invalid/v1", api_key: no-key-required, key_env: MINE}]`,
    '',
    true,
  ],
  ['the provider that is always served', 'model: {provider: deepseek, default: m}', '', true],
  ['the managed service', '', 'QUORVEL_IDENTITY_URL=https://a\nQUORVEL_NEWAPI_BASE_URL=https://b', true],
])('can the profile talk to its model: %s', (_, config, env, expected) => {
  write('config.yaml', config);
  write('.env', env);
  expect(hasApiKey('default')).toBe(expected);
});

test('what the first screen is chosen from', () => {
  const evidence = { kind: 'missing_module' as const, profileId: 'other', backendRoot: join(home, 'ostrel-agent') };
  const selfCheck = { recentlyVerified: () => true, recoveryEvidence: () => evidence };
  const status = (startup: 'unknown' | 'failed' = 'unknown') =>
    checkInstallStatus({ selfCheck, getBackendSelfCheck: () => ({ state: 'unknown', issues: [], startup }) });
  expect(status()).toMatchObject({ installed: false, programIncomplete: false, configured: false });
  write('ostrel-agent/venv/bin/python');
  expect(status()).toMatchObject({ installed: false, programIncomplete: true, verified: false });
  write('ostrel-agent/ostrel');
  expect(status()).toMatchObject({ installed: true, programIncomplete: false, verified: true });
  expect(status('failed')).toMatchObject({ installed: true, verified: false });
  expect(status()).not.toHaveProperty('recoveryEvidence');
  evidence.profileId = 'default';
  expect(status()).toMatchObject({ recoveryEvidence: evidence });
});

test('an engine home that the user chose', () => {
  const [choice, pointer] = [join(home, 'quorvel-home.json'), join(home, 'quorvel-active-root.json')];
  expect(validateOstrelHome(home)).toBe(false);
  for (const file of ['python', '../../ostrel']) write(`ostrel-agent/venv/bin/${file}`);
  expect(validateOstrelHome(` ${home} `)).toBe(true);
  writeFileSync(pointer, '{}');
  expect(setOstrelHomeOverride(home, home, true)).toBe(false);
  expect(existsSync(pointer)).toBe(true);
  expect(setOstrelHomeOverride(` ${home} `, home, false)).toBe(true);
  expect(readFileSync(choice, 'utf8')).toBe(`{\n  "ostrelHome": "${home}"\n}`);
  expect(existsSync(pointer)).toBe(false);
  expect(setOstrelHomeOverride(' ', home, false)).toBe(true);
  expect(existsSync(choice)).toBe(false);
});

test('a version that was read before the engine was replaced is not remembered', async () => {
  const reads = [Promise.withResolvers<string>(), Promise.withResolvers<string>()];
  let read = 0;
  const cache = createVersionCache(() => (reads[read++] as (typeof reads)[0]).promise);
  const old = cache.getOstrelVersion();
  cache.clearVersionCache();
  const present = cache.getOstrelVersion();
  reads[1]?.resolve('2');
  reads[0]?.resolve('1');
  expect(await Promise.all([old, present, cache.getOstrelVersion()])).toEqual(['1', '2', '2']);
  expect(read).toBe(2);
});
