import { setTimeout as later } from 'node:timers';
import { expect, onTestFinished, test, vi } from 'vitest';
import { useTestHome } from '../../profile-paths/home.fixture.ts';
import { certainSecretMap, invalidateSecretsCache, loadCommandSecrets } from './command-secrets.ts';
import { addCommandSecrets, getSecret } from './secrets.ts';

const home = useTestHome();
const useCommand = (command: unknown) => home.write('config.yaml', JSON.stringify({ secrets: { command } }));
const script = (source: string) => [process.execPath, '-e', source];

/** A command is let take a minute. */
function hurryClock(): void {
  const sooner = (work: () => void, ms = 0) => later(work, ms / 30);
  const clock = vi.spyOn(globalThis, 'setTimeout').mockImplementation(sooner as typeof setTimeout);
  onTestFinished(() => clock.mockRestore());
}

test('keys of a command count where no others are, and it runs once', async () => {
  useCommand(script(`fs.appendFileSync('runs', 'x'); console.log('A_KEY=a\\nB_KEY="b" # c\\nC_KEY=c')`));
  home.write('.env', 'A_KEY=own\n');
  vi.stubEnv('C_KEY', 'exported');
  await Promise.all([loadCommandSecrets(), loadCommandSecrets()]);
  expect(['A_KEY', 'B_KEY', 'C_KEY'].map((key) => getSecret(key))).toEqual(['own', 'b', 'exported']);
  const env = { C_KEY: 'exported' };
  addCommandSecrets(env);
  expect([env, home.read('runs')]).toEqual([{ B_KEY: 'b', C_KEY: 'exported' }, 'x']);
  invalidateSecretsCache();
  expect(getSecret('B_KEY')).toBe('');
});

test('a vault that is locked again takes no key away, and nobody can tell what it holds', async () => {
  useCommand(script(`console.log('A_KEY=a'); process.exitCode = fs.existsSync('locked') ? 1 : 0`));
  await loadCommandSecrets();
  expect(certainSecretMap()).toEqual({ A_KEY: 'a' });
  home.write('locked', '');
  expect(await loadCommandSecrets(null, 0)).toEqual({ values: { A_KEY: 'a' }, failure: 'failed' });
  expect([getSecret('A_KEY'), certainSecretMap()]).toEqual(['a', undefined]);
});

test.each([
  ['not-a-list', 'echo A_KEY=a'],
  ['not-started', ['no-such-program; echo A_KEY=a']],
  ['failed', script(`console.log('A_KEY=a'); process.exitCode = 1`)],
  ['too-much-output', script(`console.log('A_KEY=' + 'a'.repeat(2e6))`)],
  ['timeout', script(`process.on('SIGTERM', () => {}); setTimeout(() => {}, 60_000)`)],
])('a command gives nothing: %s', async (failure, command) => {
  useCommand(command);
  hurryClock();
  expect(await loadCommandSecrets()).toEqual({ values: {}, failure });
});

test('a command that hung keeps nobody waiting again, and what it prints later counts', async () => {
  useCommand(script(`fs.existsSync('open') ? console.log('A_KEY=a') : setTimeout(() => {}, 60_000)`));
  hurryClock();
  await loadCommandSecrets();
  home.write('open', '');
  const now = performance.now();
  vi.spyOn(performance, 'now').mockReturnValue(now + 31_000);
  expect(await loadCommandSecrets()).toEqual({ values: {}, failure: 'timeout' });
  await expect.poll(() => getSecret('A_KEY')).toBe('a');
  expect(await loadCommandSecrets()).toEqual({ values: { A_KEY: 'a' } });
});
