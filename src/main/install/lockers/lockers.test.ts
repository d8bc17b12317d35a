import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { killBackendLockers } from './index.ts';
import type { LockerMachine } from './machine.ts';
import { lockerRules, type ProcessRow } from './rules.ts';

const home = mkdtempSync(join(tmpdir(), 'lockers-'));
const [PYTHON, SCRIPT] = [join(home, 'ostrel-agent/venv/bin/python'), join(home, 'ostrel-agent/ostrel')];
const SYSTEM = '/usr/bin/python3.11';
const realpath = (path: string) => (path === PYTHON ? SYSTEM : path);
const row = (pid: number, command: string, exe = SYSTEM, ppid = 1): ProcessRow => ({
  pid,
  ppid,
  exe,
  command,
  started: 'Mon Jan 5 10:00:00 2026',
});

beforeAll(() => {
  mkdirSync(join(home, 'ostrel-agent'));
  vi.stubEnv('QUORVEL_INSTALL_HOME', home);
});
afterAll(() => rmSync(home, { recursive: true }));

test.each([
  ['PYTHON SCRIPT --profile work gateway', true, true],
  [`${SYSTEM} "SCRIPT" serve --port 1`, true, true],
  ['PYTHON -m ostrel_cli.main serve', true, true],
  [`${SYSTEM} -m ostrel_cli.main serve`, false, false],
  ['PYTHON SCRIPT --profile Work gateway', true, false],
  ['PYTHON SCRIPT chat serve', true, false],
  ['PYTHON notebook.py', true, false],
  [`${SYSTEM} SCRIPT.bak serve`, false, false],
])('%s: related %s, may be stopped %s', (line, related, authorized) => {
  const objects = [join(home, 'ostrel-agent')];
  const rules = lockerRules({ platform: 'linux', objects, python: PYTHON, script: SCRIPT, realpath });
  const process = row(5, line.replace('PYTHON', PYTHON).replace('SCRIPT', SCRIPT));
  expect([rules.related(process), rules.authorized(process)]).toEqual([related, authorized]);
});

test('on a Mac the interpreter goes on as an application of its framework', () => {
  const framework = '/opt/homebrew/Cellar/python@3.13/3.13.1/Frameworks/Python.framework/Versions/3.13';
  const running = `${framework}/Resources/Python.app/Contents/MacOS/Python`;
  const rules = lockerRules({
    platform: 'darwin',
    objects: [join(home, 'ostrel-agent')],
    python: PYTHON,
    script: SCRIPT,
    realpath: (path) => (path === PYTHON ? `${framework}/bin/python3.13` : path),
  });
  for (const program of [running, PYTHON])
    expect(rules.authorized(row(5, `${program} ${SCRIPT} serve`, running)), program).toBe(true);
  expect(rules.authorized(row(5, `${running} notes.py serve`, running))).toBe(false);
});

/** A machine with these processes. `react` decides what a signal does to the table. */
async function sweep(
  rows: ProcessRow[],
  react: (table: Map<number, ProcessRow>, pid: number, signal: string) => unknown,
  own: Partial<LockerMachine> = {},
) {
  const table = new Map(rows.map((process) => [process.pid, process]));
  const signals: string[] = [];
  let [time, refusal] = [0, ''];
  function signal(pid: number, name: string) {
    signals.push(`${name} ${pid}`);
    react(table, pid, name);
  }
  const machine: LockerMachine = {
    platform: 'linux',
    pid: 2,
    realpath,
    signal,
    executableOf: async (pid) => table.get(pid)?.exe ?? '',
    wait: async (ms) => (time += ms),
    now: () => time,
    async run(command, words) {
      if (command === 'taskkill') return signal(Number(words[1]), 'taskkill') ?? '';
      const only = /(?:-p |ProcessId = )(\d+)/.exec(words.join(' '))?.[1];
      const listed = [...table.values()].filter(({ pid }) => !only || pid === Number(only));
      if (command !== 'ps') return JSON.stringify(listed);
      const args = words.at(-1) === 'pid=,args=';
      return listed.map((p) => (args ? `${p.pid} ${p.command}` : `${p.pid} ${p.ppid} ${p.started} name`)).join('\n');
    },
    ...own,
  };
  const failed = await killBackendLockers(({ stage, cause }) => (refusal = `${stage} ${cause}`), machine).then(
    () => false,
    () => true,
  );
  return { signals, refusal, failed };
}

const server = row(10, `${PYTHON} ${SCRIPT} serve`);
const worker = row(11, 'sleep 100', '/usr/bin/sleep', 10);
const ends = (table: Map<number, ProcessRow>, pid: number) => table.delete(pid);

test('workers go before their server; what ignores the request is killed; strangers are left alone', async () => {
  const rows = [server, worker, row(12, `${SYSTEM} notes.py`), row(13, `${PYTHON} ${SCRIPT} chat`)];
  expect(await sweep(rows, (table, pid, signal) => (pid === 11 || signal === 'SIGKILL') && table.delete(pid))).toEqual({
    signals: ['SIGTERM 11', 'SIGTERM 10', 'SIGKILL 10'],
    refusal: 'authorization unproved-candidate',
    failed: false,
  });
});

test('a pid that another program has taken meanwhile gets no signal', async () => {
  const reuse = (table: Map<number, ProcessRow>) => table.delete(11) && table.set(10, row(10, 'vi', '/usr/bin/vi'));
  expect(await sweep([server, worker], reuse)).toEqual({
    signals: ['SIGTERM 11'],
    refusal: 'signal-recheck identity-changed',
    failed: false,
  });
});

test('a survivor fails the cleanup, a machine without ps does not', async () => {
  expect(await sweep([server], () => {})).toMatchObject({ refusal: 'exit-observation survivor', failed: true });
  const run = () => Promise.reject(Object.assign(new Error(), { code: 'ENOENT' }));
  expect(await sweep([server], ends, { run })).toEqual({
    signals: [],
    refusal: 'inventory-command ENOENT',
    failed: false,
  });
});

test('on Windows paths are compared without case, and a process that hides its program is never ended', async () => {
  const rows = [
    row(10, 'tool.exe', join(home, 'OSTREL-AGENT/tool.exe')),
    row(12, `"${PYTHON}" x`, ''),
    row(13, 'a', 'C:\\a.exe'),
  ];
  expect(await sweep(rows, ends, { platform: 'win32' })).toEqual({
    signals: ['taskkill 10'],
    refusal: 'inventory-decode invalid-output',
    failed: false,
  });
});
