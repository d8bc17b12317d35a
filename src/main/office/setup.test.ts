import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { isInstalled } from './settings.ts';
import { setupKavrin } from './setup.ts';

const home = vi.hoisted(() => ({ OSTREL_HOME: '' }));
vi.mock('../profile-paths/index.ts', () => ({
  enginePaths: home,
  profileOrActive: () => 'default',
}));
vi.mock('../engine-files/index.ts', () => ({
  stripAnsi: String,
  environmentFinisher: async () => (env: NodeJS.ProcessEnv) => env,
  getApiServerKey: () => '',
  getModelConfig: () => ({ model: '' }),
}));
vi.mock('../shared-files/index.ts', () => ({
  safeWriteFile: () => {},
}));
vi.mock('./tools.ts', () => {
  const resolveCommand = (name: string) => ({ command: join(home.OSTREL_HOME, name), windowsScript: false });
  return { resolveCommand, findNpm: () => resolveCommand('npm'), toolEnvironment: () => process.env };
});

/** Each tool is killed half-way at its first run. Like git, this one clones into no folder that is there. */
const killedOnce = '[ -e "$0.ran" ] || { touch "$0.ran"; kill -9 $$; }';
const TOOLS = {
  git: `[ "$1" = clone ] || exit; mkdir "$3" "$3/.git" || exit; ${killedOnce}; touch "$3/package.json"`,
  npm: `mkdir -p node_modules; ${killedOnce}`,
};

test.skipIf(process.platform === 'win32')('a set-up that was killed counts as none, and can be repeated', async () => {
  home.OSTREL_HOME = await mkdtemp(join(tmpdir(), 'quorvel-office-'));
  onTestFinished(() => rm(home.OSTREL_HOME, { recursive: true }));
  for (const [name, text] of Object.entries(TOOLS))
    await writeFile(join(home.OSTREL_HOME, name), `#!/bin/sh\n${text}\n`, { mode: 0o755 });
  const setUp = () => setupKavrin('repository', () => {});

  for (const task of ['git clone', 'npm install']) {
    expect(await setUp()).toMatchObject({ error: { values: { task, code: 'SIGKILL' } } });
    expect(isInstalled()).toBe(false);
  }
  expect(await setUp()).toEqual({ success: true });
  expect(isInstalled()).toBe(true);
});
