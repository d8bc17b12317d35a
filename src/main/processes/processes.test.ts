/*
 * Checks how processes are listed, matched to a port, identified and ended. Most cases feed in
 * made-up listings, probe answers or a temporary folder laid out like /proc, so they can show
 * states that are hard to bring about. A few use a real shell, a real server and this process
 * itself. What the cases guard above all is that "unknown" stays apart from "none" and "dead".
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { endProcessTrees } from './end-tree.ts';
import { collectDescendants, killChatWorkers, orchestrateWorkerKill, type ProcessOps } from './kill-tree.ts';
import { HIDDEN_PROCESS, nativeLinuxListeningPids } from './linux-listeners.ts';
import { parseLsofListenerPids, parseNetstatListenerPids, probeGatewayListeningPids } from './listeners.ts';
import { createOwnershipProbe, type GatewayOwnershipProbe, inspectAccountBrowserProcess } from './ownership-probe.ts';
import { listProcesses, type ProcessRow, parseProcStat, parsePsOutput } from './process-table.ts';

/** Processes that end as told: at SIGTERM, at SIGKILL, or never. */
function machine(rows: ProcessRow[], ends: Record<number, 'SIGTERM' | 'SIGKILL' | 'never'> = {}) {
  const signals: string[] = [];
  let running = rows;
  const ops: ProcessOps = {
    listProcs: async () => running,
    kill(pid, signal) {
      signals.push(`${signal} ${pid}`);
      // A pid without an entry ends at SIGTERM; "never" equals no signal, so that row stays. The
      // list is replaced rather than changed, which leaves listings handed out earlier as they
      // were.
      if ((ends[pid] ?? 'SIGTERM') === signal) running = running.filter((row) => row.pid !== pid);
    },
    sleep: async () => {},
  };
  const replace = (next: ProcessRow[]) => {
    running = next;
  };
  return { ops, signals, replace };
}

const rows = (...pairs: [pid: number, ppid: number][]) =>
  pairs.map(([pid, ppid]) => ({ pid, ppid, started: `at ${pid}` }));

describe('ending a server with its workers', () => {
  test('workers of workers are found, a root below a root counts once, a circle ends', () => {
    // From 1 and 3 the walk finds 4, then 5. 3 is itself a root and isn't repeated, 1 below 5
    // closes the circle, and 6 hangs from 9, which no root reaches.
    expect(collectDescendants([1, 3], rows([3, 1], [4, 3], [5, 4], [6, 9], [1, 5]))).toEqual([4, 5]);
  });

  test('whoever ignores the request is made to end', async () => {
    // 9 is a child of 1, not of 2, so it must get no signal. Only 3 outlives SIGTERM.
    const { ops, signals } = machine(rows([2, 1], [3, 2], [4, 3], [9, 1]), { 3: 'SIGKILL' });
    const deps = { getDashboardPids: () => [2], stopDashboards: () => signals.push('stop'), ops };
    expect(await orchestrateWorkerKill(deps)).toEqual({ clean: true });
    expect(signals).toEqual(['stop', 'SIGTERM 2', 'SIGTERM 3', 'SIGTERM 4', 'SIGKILL 3']);
  });

  test('what can not be ended is told of, after at least one try', async () => {
    const { ops, signals } = machine(rows([2, 1]), { 2: 'never' });
    // The whole wait is shorter than one poll, yet both signals must still be sent.
    expect((await killChatWorkers(rows([2, 1]), ops, { maxWaitMs: 10, pollMs: 100 })).clean).toBe(false);
    expect(signals).toEqual(['SIGTERM 2', 'SIGKILL 2']);
  });

  test('a process that got the pid of an ended one is left alone', async () => {
    const { ops, signals, replace } = machine(rows([2, 1]), { 2: 'never' });
    const kill = ops.kill;
    ops.kill = (pid, signal) => {
      kill(pid, signal);
      // The pid stays listed, but with the start "later" instead of "at 2". That counts as ended,
      // so no SIGKILL may follow.
      replace([{ pid: 2, ppid: 1, started: 'later' }]);
    };
    expect((await killChatWorkers(rows([2, 1]), ops)).clean).toBe(true);
    expect(signals).toEqual(['SIGTERM 2']);
  });

  test('without a listing the stop still happens, and is not called clean', async () => {
    const { ops, signals } = machine([]);
    ops.listProcs = async () => null;
    const deps = { getDashboardPids: () => [2], stopDashboards: () => signals.push('stop'), ops };
    expect(await orchestrateWorkerKill(deps)).toEqual({ clean: false });
    expect(signals).toEqual(['stop']);
  });

  test('real processes', async () => {
    // An ignored signal is inherited, so the background sleep ignores SIGTERM as the shell does.
    // The last sleep keeps the shell there even if its child ends first.
    const stubborn = 'trap "" TERM; sleep 60 & echo ready; wait; sleep 60';
    const shell = spawn('sh', ['-c', stubborn], { stdio: ['ignore', 'pipe', 'ignore'] });
    // "ready" is printed after the trap is set; a signal sent sooner could end the shell the
    // ordinary way.
    await once(shell.stdout, 'data');
    const pid = shell.pid ?? 0;
    const found = async () => (await listProcesses())?.filter((row) => row.pid === pid);
    expect(await found()).toMatchObject([{ ppid: process.pid }]);
    expect(await endProcessTrees(() => [pid])).toEqual({ clean: true });
    expect(await found()).toEqual([]);
  });
});

test('process listings', () => {
  expect(parsePsOutput('  PID  PPID\n    1     0 Sat Dec 26 05:50:31 2026\r\n 42 1\nx 1 2')).toEqual([
    { pid: 1, ppid: 0, started: 'Sat Dec 26 05:50:31 2026' },
    { pid: 42, ppid: 1, started: '' },
  ]);
  // These are the numbers 5 to 34. The start is at index 17 behind the parent's pid, hence 22.
  // Cutting at the last bracket gets past the name "a) b".
  const rest = Array.from({ length: 30 }, (_, n) => n + 5).join(' ');
  expect(parseProcStat(`42 (a) b) S 7 ${rest}`)).toEqual({ pid: 42, ppid: 7, started: '22' });
  expect(parseProcStat(`42 (a) Z 7 ${rest}`)).toBeUndefined();
});

describe('who listens on a port', () => {
  test('this process, on its own port', async () => {
    // Port 0 lets the system choose a free one.
    const server = createServer().listen(0, '127.0.0.1');
    await once(server, 'listening');
    const { port } = server.address() as { port: number };
    expect(await probeGatewayListeningPids(port)).toEqual([process.pid]);
    server.close();
    await once(server, 'close');
    expect(await probeGatewayListeningPids(port)).toEqual([]);
  });

  test.each([0, 65536, 1.5])('port %s is none', async (port) =>
    expect(await probeGatewayListeningPids(port)).toBeNull(),
  );
  test('other systems say nothing', async () => expect(await probeGatewayListeningPids(80, 'aix')).toBeNull());

  test('a machine without IPv6, and a socket whose holder is hidden', async () => {
    const proc = mkdtempSync(join(tmpdir(), 'quorvel-proc-'));
    mkdirSync(join(proc, 'net'));
    mkdirSync(join(proc, '77/fd'), { recursive: true });
    // With no socket table to read, the answer is unknown, not an empty list.
    expect(await nativeLinuxListeningPids(80, { proc })).toBeNull();
    // The port is in hexadecimal: 0050 is 80. 0A means listening, and 1234 is the inode that the
    // link below names.
    const socket = '0: 0100007F:0050 00000000:0000 0A 0 0 0 0 0 1234 1';
    writeFileSync(join(proc, 'net/tcp'), `  sl  local_address rem_address\n   ${socket}\n`);
    // No descriptor leads to the socket yet, but the port is taken, so an empty list would be
    // wrong.
    expect(await nativeLinuxListeningPids(80, { proc })).toEqual([HIDDEN_PROCESS]);
    symlinkSync('socket:[1234]', join(proc, '77/fd/3'));
    expect(await nativeLinuxListeningPids(80, { proc })).toEqual([77]);
    expect(await nativeLinuxListeningPids(81, { proc })).toEqual([]);
    rmSync(proc, { recursive: true });
  });

  test('lsof and netstat', () => {
    expect(parseLsofListenerPids('p12\nf4\np12\np7\n')).toEqual([12, 7]);
    expect(parseLsofListenerPids('')).toEqual([]);
    // One malformed pid voids the whole answer, since a shortened list would look complete.
    expect(parseLsofListenerPids('p12x')).toBeNull();
    const netstat = `
      Proto  Local Address      Foreign Address  State        PID
      TCP    127.0.0.1:8642     0.0.0.0:0        LISTENING    5
      tcp    [::1]:8642         [::]:0           listening    6
      TCP    [::]:8642          [::]:0           LISTENING    5
      TCP    0.0.0.0:8642       0.0.0.0:0        ABHÖREN      7
      TCP    127.0.0.1:8642     1.2.3.4:99       ESTABLISHED  8
      TCP    127.0.0.1:18642    0.0.0.0:0        LISTENING    9
      TCP    127.0.0.1:8642     0.0.0.0:0        LISTENING    0
      UDP    127.0.0.1:8642     *:*                           4`;
    // 7 counts by its remote port 0 despite the translated state. 8 has a peer, 9 sits on port
    // 18642, 0 is no pid, and 5 is named once for two sockets.
    expect(parseNetstatListenerPids(netstat, 8642)).toEqual([5, 6, 7]);
  });
});

test.each([
  ['170000000000', 170000000000],
  ['dead', 'dead'],
  ['unavailable', null],
  ['-5', null],
  ['99999999999999999999', null],
  [null, null],
])('the start of a process, when its probe says %s', async (answer, start) => {
  // "darwin" keeps the probe from reading /proc, so the given answer is used on every system.
  // Twenty nines are all digits but exceed the safe integers, hence null.
  expect(await createOwnershipProbe(async () => answer, 'darwin').getProcessStartIdentity(1)).toBe(start);
});

test.each([
  ['the same process at both ends', [5, 5], { start: 5, argv: ['x'] }],
  ['another one at the end', [5, 6], null],
  ['gone at the end', [5, 'dead'], 'dead'],
  ['gone at the beginning', ['dead'], 'dead'],
  ['nothing known', [null], null],
] as const)('a look at a process: %s', async (_, starts, snapshot) => {
  // Each question takes one answer off this copy; once it is empty, the start is unknown.
  const answers = [...starts];
  const probe = {
    getProcessStartIdentity: async () => answers.shift() ?? null,
    getProcessCommandLine: async () => ['x'],
  } as Partial<GatewayOwnershipProbe> as GatewayOwnershipProbe;
  expect(await inspectAccountBrowserProcess(1, undefined, probe)).toEqual(snapshot);
  // The deadline has already come, so it returns null before asking anything.
  expect(await inspectAccountBrowserProcess(1, performance.now(), probe)).toBeNull();
});
