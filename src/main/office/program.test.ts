/*
 * Runs real processes to check that an office program cleans up after itself and knows its own
 * port. The mocks replace the home, the key, the installed office and the tool lookup, while
 * spawning, pid files and port checks stay real. Each program starts a worker that does the
 * listening, so ownership has to be traced through child processes.
 */
import { once } from 'node:events';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { freePort } from '../../../tests/ports.ts';
import { probeTcp } from './probes.ts';
import { createOfficeProgram } from './program.ts';

/**
 * `vi.mock` is hoisted above ordinary declarations, so its factories need a hoisted object. Each
 * test sets the folder in it before creating a program.
 */
const home = vi.hoisted(() => ({ OSTREL_HOME: '' }));
vi.mock('../profile-paths/index.ts', async (original) => ({
  ...(await original()),
  enginePaths: home,
}));
vi.mock('../engine-files/index.ts', async (original) => ({
  ...(await original()),
  getApiServerKey: () => '',
  environmentFinisher: async () => (env: NodeJS.ProcessEnv) => env,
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

/**
 * The printed port ends up in the program's log, where the test reads it. The worker exits after a
 * minute even if a test fails to stop it.
 */
const WORKER = `require('net').createServer().listen(0, '127.0.0.1', function () { console.log('%d', this.address().port); });
setTimeout(process.exit, 60_000);`;
const SERVER = `require('child_process').spawn(process.execPath, ['-e', process.env.WORKER], { stdio: 'inherit' })`;

const ownPort = await freePort();

test.runIf(process.platform === 'linux')('a program that dies leaves no worker behind at its port', async () => {
  home.OSTREL_HOME = await mkdtemp(join(tmpdir(), 'quorvel-office-'));
  const program = createOfficeProgram({
    name: 'server',
    script: ['-e', SERVER],
    port: async () => ownPort,
    variables: async () => ({ WORKER }),
    exitFailure: () => ({ code: 'server-exited' }),
  });
  onTestFinished(() => program.stop().then(() => rm(home.OSTREL_HOME, { recursive: true })));
  await program.start('default');
  await expect.poll(program.log).not.toBe('');
  const port = Number(await program.log());
  expect(await probeTcp(port, 5000)).toBe(true);

  // SIGKILL leaves the program no chance to end its worker. Only the signal that its `exit`
  // handler sends to the process group can do that.
  process.kill(Number(await readFile(join(home.OSTREL_HOME, 'server.pid'), 'utf8')), 'SIGKILL');
  await expect.poll(() => probeTcp(port, 5000)).toBe(false);
});

test.runIf(process.platform === 'linux')(
  'only a port that it has with nobody else, itself or by a worker, is its own',
  async () => {
    home.OSTREL_HOME = await mkdtemp(join(tmpdir(), 'quorvel-office-'));
    const port = await freePort();
    const program = createOfficeProgram({
      name: 'adapter',
      script: ['-e', SERVER],
      port: async () => port,
      variables: async () => ({ WORKER: WORKER.replace('listen(0', `listen(${port}`) }),
      exitFailure: () => ({ code: 'adapter-exited' }),
    });
    onTestFinished(() => program.stop().then(() => rm(home.OSTREL_HOME, { recursive: true })));
    // Another loopback address lets both listen at the same port number without an error, so only
    // the list of listeners shows the stranger.
    const stranger = createServer().listen(port, '127.0.0.2');
    await once(stranger, 'listening');
    expect([await program.start('default'), await program.takenPort()]).toEqual([false, port]);
    await new Promise((resolve) => stranger.close(resolve));
    expect(await program.start('default')).toBe(true);
    // `start` returns once the process is spawned, before its worker listens.
    await expect.poll(program.hasPort).toBe(true);
    await once(stranger.listen(port, '127.0.0.2'), 'listening');
    expect(await program.hasPort()).toBe(false);
    stranger.close();
  },
);
