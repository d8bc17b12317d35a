/*
 * Spawns the application as a real process in the tests that call `launch`, and judges it from
 * outside: by its exit code, by stderr and by the lines that gather in the file `notes`. Each test
 * gets a new folder for page, data and notes, so nothing carries over. Fake browsers are shell
 * scripts put first on the PATH. The two tests of `takeInstance` run it in this process instead.
 * Reading `/proc` ties the browser checks to Linux.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { findBrowser } from '../browser/find.ts';
import { takeInstance } from './instance.ts';

const program = fileURLToPath(new URL('../testing/app.ts', import.meta.url));
let folder: string;
let started: ChildProcess[];

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'quorvel-life-'));
  writeFileSync(join(folder, 'index.html'), '<!doctype html><title>Trial</title>');
  // Must exist before the first poll, and for `openPids` in the clean-up, since reading a missing
  // file throws.
  writeFileSync(join(folder, 'notes'), '');
  started = [];
});
afterEach(async () => {
  // The noted ids add processes that the test did not spawn itself, as after a relaunch.
  for (const pid of [...started.map((child) => child.pid), ...openPids()]) endProcess(pid);
  // Waits until no browser uses the folder any more; otherwise one could still write there during
  // the removal.
  await expect.poll(browsers).toEqual([]);
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

function launch(task = '', more: NodeJS.ProcessEnv = {}): ChildProcess {
  const env = { ...process.env, QUORVEL_HEADLESS: '1', ...more };
  const stdio = ['ignore', 'ignore', 'pipe'] as const;
  const child = spawn(process.execPath, [program, join(folder, 'data'), folder, task], { env, stdio: [...stdio] });
  // An unread pipe would fill up and could block the child.
  child.stderr?.resume();
  started.push(child);
  return child;
}
/**
 * The piece after the last newline is empty or a half-written line, so it is dropped.
 */
const notes = () => readFileSync(join(folder, 'notes'), 'utf8').split('\n').slice(0, -1);
/**
 * 'open 4711' gives 4711; other notes give NaN, which `|| []` makes vanish in the flattening.
 */
const openPids = () => notes().flatMap((note) => Number(/^open (\d+)$/.exec(note)?.[1]) || []);
const plain = () => notes().map((note) => note.replace(/ \d+$/, ''));
const seen = (wanted: string[]) => expect.poll(plain).toEqual(wanted);

function endProcess(pid: number | undefined): void {
  try {
    if (pid) process.kill(pid, 'SIGKILL');
  } catch {
    // ended by itself
  }
}

/** Processes of a browser that runs on our trial's folder. */
function browsers(): string[] {
  return readdirSync('/proc').filter((pid) => {
    try {
      return (
        /^\d+$/.test(pid) && readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes(join(folder, 'data', 'browser'))
      );
    } catch {
      return false; // ended meanwhile
    }
  });
}

test('a second launch is heard by the first and ends, and a signal ends it after its clean-up', async () => {
  const first = launch();
  await seen(['open']);
  const second = launch();
  expect(await once(second, 'exit')).toEqual([0, null]);
  // Sorted, because two processes write here and their order is open.
  await expect.poll(() => plain().toSorted()).toEqual(['not alone', 'open', 'second launch']);
  const end = once(first, 'exit');
  first.kill('SIGTERM');
  first.kill('SIGINT');
  expect(await end).toEqual([0, null]);
  // Skips the three notes above. Two signals leave two 'clean up' but one 'quit'.
  expect(plain().slice(3)).toEqual(['clean up', 'clean up', 'quit', 'closed', 'all closed']);
  expect(browsers()).toEqual([]);
});

test('a killed application takes its browser along, and the next start works despite a damaged note', async () => {
  const first = launch();
  await seen(['open']);
  first.kill('SIGKILL');
  writeFileSync(join(folder, 'data', 'first-colour'), Buffer.alloc(200_000));
  launch();
  await seen(['open', 'open']);
});

test('a browser that is killed ends the application in order', async () => {
  const app = launch();
  await seen(['open']);
  const end = once(app, 'exit');
  // Chromium's helper processes carry `--type=`; the one without it is the main process.
  const main = browsers().find((pid) => !readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes('--type='));
  process.kill(Number(main), 'SIGKILL');
  expect(await end).toEqual([0, null]);
  expect(plain()).toEqual(['open', 'closed', 'all closed', 'clean up', 'quit']);
});

test('a browser that a company forbids to speak with us leaves no empty window', async () => {
  const says = 'DevTools remote debugging is disallowed by the system admin.';
  // `exec` lets sleep take over the script's process, so ending that process leaves no sleeper
  // behind.
  const [code] = await once(launchWith(`echo '${says}' >&2; exec sleep 30`), 'exit');
  expect([code, ...plain()]).toEqual([1, 'clean up', 'closed', 'quit']);
});

/** With a browser of which each start is counted. */
function launchWith(script: string): ChildProcess {
  // Appends one newline per start, so the file's length is the number of starts.
  const counting = `echo >> '${folder}/starts'`;
  writeFileSync(join(folder, 'chromium'), `#!/bin/sh\n${counting}\n${script}\n`, { mode: 0o755 });
  return launch('', { PATH: `${folder}:${process.env.PATH}` });
}
const starts = () => (existsSync(join(folder, 'starts')) ? readFileSync(join(folder, 'starts'), 'utf8').length : 0);

function listenTo(app: ChildProcess) {
  let told = '';
  app.stderr?.on('data', (text) => (told += text));
  return { app, told: () => told };
}

test('a browser that leaves without a word, as after its update, is started again', async () => {
  // The counting line has already run: starts 1 and 2 exit with 0, and at 3 the comparison fails,
  // so the real browser takes over with the same arguments.
  launchWith(`[ $(wc -l < '${folder}/starts') -lt 3 ] || exec '${findBrowser()}' "$@"`);
  await seen(['open']);
  expect(starts()).toBe(3);
});

test('one that always leaves is given up, and the user told', async () => {
  const { app, told } = listenTo(launchWith('exit 0'));
  // Unlike 'exit', 'close' waits for stderr to end, so `told` is complete.
  const [code] = await once(app, 'close');
  expect([code, starts()]).toEqual([1, 5]);
  expect(told()).toContain('closes at once');
});

test('nothing is started again once the application is quitting', async () => {
  const { app, told } = listenTo(launchWith('exit 0'));
  await expect.poll(starts).toBe(1);
  app.kill('SIGTERM');
  expect(await once(app, 'close')).toEqual([0, null]);
  expect(starts()).toBe(1);
  expect(told()).not.toContain('could not start');
});

test('a relaunch starts the successor once this process is gone', async () => {
  const first = launch('relaunch');
  await once(first, 'exit');
  // The second 'open' must come after the first process's 'all closed'.
  await seen(['open', 'clean up', 'quit', 'closed', 'all closed', 'open']);
  expect(new Set(openPids()).size).toBe(2);
});

test('a damaged lock file keeps nobody out', () => {
  writeFileSync(join(folder, 'instance.lock'), 'x'.repeat(5000));
  const instance = takeInstance(folder, () => {});
  expect(instance.first).toBe(true);
  if (instance.first) instance.release();
});

test('of two launches at the same moment, one is the first', async () => {
  // The other launch: it has looked at the file, and lets go of it when it finds that it came second.
  const other = `const lock = new (require('node:sqlite').DatabaseSync)(process.argv[1]);
    lock.exec('BEGIN; SELECT * FROM sqlite_schema');
    console.log('reading');
    process.stdin.once('data', () => setTimeout(() => lock.close(), 20));`;
  // The lock is held by another process because `takeInstance` runs synchronously and would keep a
  // timer in this one from firing.
  const child = spawn(process.execPath, ['-e', other, join(folder, 'instance.lock')]);
  started.push(child);
  await once(child.stdout, 'data');
  child.stdin.write('now');
  const instance = takeInstance(folder, () => {});
  expect(instance.first).toBe(true);
  if (instance.first) instance.release();
});
