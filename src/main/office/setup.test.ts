/*
 * Runs `setupKavrin` with shell scripts that play git and npm, in a temporary folder that serves
 * as `OSTREL_HOME`. The mocks below send every tool lookup to that folder, so `makeTools` has to
 * fill it before a set-up starts. Each test then decides how its tools die, stall or finish, and
 * checks the result, what `isInstalled` says, the progress text or the exit listeners left on the
 * process.
 */
import { once } from 'node:events';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { type AddressInfo, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { isInstalled } from './settings.ts';
import { setupKavrin } from './setup.ts';

/**
 * Hoisted because the mock factories run before the rest of this module. They share this one
 * object, so the folder that `makeTools` enters later is seen by them all.
 */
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
  settledBytes: () => undefined,
  parseJsonObject: () => undefined,
  safeWriteFile: () => {},
}));
vi.mock('./tools.ts', () => {
  const resolveCommand = (name: string) => ({ command: join(home.OSTREL_HOME, name), windowsScript: false });
  return { resolveCommand, findNpm: () => resolveCommand('npm'), toolEnvironment: () => process.env };
});

/** Each tool is killed half-way at its first run. Like git, this one clones into no folder that is there. */
const killedOnce = '[ -e "$0.ran" ] || { touch "$0.ran"; kill -9 $$; }';
/**
 * `mkdir "$3"` without `-p` fails on a folder left by a killed clone. `git pull` ends with code 1
 * at the first test, which the set-up ignores.
 */
const TOOLS = {
  git: `[ "$1" = clone ] || exit; mkdir "$3" "$3/.git" || exit; ${killedOnce}; touch "$3/package.json"`,
  npm: `mkdir -p node_modules; ${killedOnce}`,
};

async function makeTools(tools: Record<string, string>): Promise<void> {
  home.OSTREL_HOME = await mkdtemp(join(tmpdir(), 'quorvel-office-'));
  onTestFinished(() => rm(home.OSTREL_HOME, { recursive: true }));
  for (const [name, text] of Object.entries(tools))
    await writeFile(join(home.OSTREL_HOME, name), `#!/bin/sh\n${text}\n`, { mode: 0o755 });
}

test.skipIf(process.platform === 'win32')('a set-up that was killed counts as none, and can be repeated', async () => {
  await makeTools(TOOLS);
  const setUp = () => setupKavrin('repository', () => {});

  // The first run dies in the clone. The second clones whole and dies in npm, when `node_modules`
  // is already there, so that folder alone must not count as installed. The third finds the clone
  // and finishes.
  for (const task of ['git clone', 'npm install']) {
    expect(await setUp()).toMatchObject({ error: { values: { task, code: 'SIGKILL' } } });
    expect(isInstalled()).toBe(false);
  }
  expect(await setUp()).toEqual({ success: true });
  expect(isInstalled()).toBe(true);
});

test.skipIf(process.platform === 'win32')('a server that falls silent ends the set-up', async () => {
  await makeTools({ git: 'exec /usr/bin/env git "$@"' });
  // The mocked `toolEnvironment` is `process.env`, and `runTool` spreads it over its own defaults,
  // so git gives up after 1 second here, not 60.
  vi.stubEnv('GIT_HTTP_LOW_SPEED_TIME', '1');
  // Takes the request and never answers. The error handler keeps a connection reset by git from
  // ending the test process.
  const server = createServer((socket) => void socket.resume().on('error', () => {})).listen(0, '127.0.0.1');
  onTestFinished(() => void [server.close(), vi.unstubAllEnvs()]);
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const said: string[] = [];
  const outcome = await setupKavrin(`http://127.0.0.1:${port}/office.git`, ({ detail }) => said.push(detail));
  expect(outcome).toMatchObject({ error: { values: { task: 'git clone' } } });
  expect(said.join()).toContain('too slow');
});

test.skipIf(process.platform === 'win32')('what fetches the office ends with Quorvel', async () => {
  // `exec` makes sleep the spawned process itself. Under a shell it would outlive the signal and
  // hold the pipes open, and `close` would be late.
  await makeTools({ git: 'exec sleep 60' });
  const others = process.listeners('exit');
  const outcome = setupKavrin('repository', () => {});
  const added = () => process.listeners('exit').filter((listener) => !others.includes(listener));
  await expect.poll(added).toHaveLength(1);
  // Calls the one listener directly, since emitting `exit` would also run those of the test
  // runner.
  added()[0]?.(0);
  expect(await outcome).toMatchObject({ error: { values: { task: 'git clone', code: 'SIGTERM' } } });
  expect(added()).toEqual([]);
});
