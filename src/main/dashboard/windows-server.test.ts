import { expect, test } from 'vitest';
import type { GatewayOwnershipProbe } from '../processes/index.ts';
import { readWindowsDashboardRuntime } from './windows-server.ts';

const APP = 10;
const LAUNCHER = 20;
const SERVER = 30;
const args = ['ostrel', 'serve', '--port', '9000'];
const launched = { pid: LAUNCHER, python: 'C:\\Q\\venv\\python.exe', args, root: 'C:\\Q', home: 'C:\\Q\\profiles\\a' };

const node = {
  parent: APP,
  startTime: 200,
  exe: 'c:\\q\\VENV\\python.exe',
  argv: ['python', ...args],
  home: 'C:\\q',
  session: 1,
};
const own = { ...node, pid: APP, parent: 1, startTime: 100, exe: 'C:\\Q\\Quorvel.exe', argv: ['Quorvel'] };
const direct = {
  launcher: own,
  runtime: { ...node, pid: LAUNCHER },
  baseExecutable: 'C:\\Python\\python.exe',
  desktopSession: 1,
};
const child = {
  ...direct,
  launcher: { ...node, pid: LAUNCHER },
  runtime: { ...node, pid: SERVER, parent: LAUNCHER, startTime: 201, exe: 'C:\\Python\\python.exe' },
};

function read(pair: typeof direct, listeners = [pair.runtime.pid], started: unknown = 200, identity = launched) {
  const probe = {
    getListeningPids: () => listeners,
    getProcessStartIdentity: () => started,
    getGatewayProcessPair: () => pair,
  } as unknown as GatewayOwnershipProbe;
  return readWindowsDashboardRuntime(identity, 9000, probe, APP);
}

test('the server is the launcher itself, or the interpreter that it started', async () => {
  expect(await read(direct)).toEqual({ pid: LAUNCHER, startTime: 200, launcherStartTime: 200 });
  expect(await read(child)).toEqual({ pid: SERVER, startTime: 201, launcherStartTime: 200 });
});

test.each([
  ['two listeners', () => read(child, [SERVER, 31])],
  ['no listener', () => read(child, [])],
  ['a launcher that is gone', () => read(child, undefined, 'dead')],
  [
    'a launcher that got the pid later',
    () => read(child, undefined, 200, { ...launched, startTime: 199 } as typeof launched),
  ],
  ['another parent', () => read({ ...child, runtime: { ...child.runtime, parent: 99 } })],
  ['another desktop session', () => read({ ...child, runtime: { ...child.runtime, session: 2 } })],
  ['another program', () => read({ ...child, runtime: { ...child.runtime, exe: 'C:\\other.exe' } })],
  ['another engine home', () => read({ ...direct, runtime: { ...direct.runtime, home: 'C:\\other' } })],
  ['other arguments', () => read({ ...direct, runtime: { ...direct.runtime, argv: ['python', ...args, '-x'] } })],
])('%s: no server is named', async (_, attempt) => expect(await attempt()).toBeNull());
