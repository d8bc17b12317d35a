import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { probeTcp } from './probes.ts';
import { createOfficeProgram } from './program.ts';

const home = vi.hoisted(() => ({ OSTREL_HOME: '' }));
vi.mock('../profile-paths/index.ts', async (original) => ({
  ...(await original()),
  enginePaths: home,
}));
vi.mock('../engine-files/index.ts', async (original) => ({
  ...(await original()),
  getApiServerKey: () => '',
}));
vi.mock('./settings.ts', async (original) => ({
  ...(await original()),
  isInstalled: () => true,
  officeFolder: () => home.OSTREL_HOME,
}));
vi.mock('./tools.ts', () => ({
  resolveCommand: () => ({ command: process.execPath, windowsScript: false }),
  toolEnvironment: () => process.env,
}));

const WORKER = `require('net').createServer().listen(0, '127.0.0.1', function () { console.log('%d', this.address().port); });
setTimeout(process.exit, 60_000);`;
const SERVER = `require('child_process').spawn(process.execPath, ['-e', process.env.WORKER], { stdio: 'inherit' })`;

test.runIf(process.platform === 'linux')('a program that dies leaves no worker behind at its port', async () => {
  home.OSTREL_HOME = await mkdtemp(join(tmpdir(), 'quorvel-office-'));
  const program = createOfficeProgram({
    name: 'server',
    script: ['-e', SERVER],
    variables: async () => ({ WORKER }),
    exitFailure: () => ({ code: 'server-exited' }),
  });
  onTestFinished(() => program.stop().then(() => rm(home.OSTREL_HOME, { recursive: true })));
  await program.start();
  await expect.poll(program.log).not.toBe('');
  const port = Number(await program.log());
  expect(await probeTcp(port, 5000)).toBe(true);

  process.kill(Number(await readFile(join(home.OSTREL_HOME, 'server.pid'), 'utf8')), 'SIGKILL');
  await expect.poll(() => probeTcp(port, 5000)).toBe(false);
});
