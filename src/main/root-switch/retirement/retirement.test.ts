/*
 * Checks the retirement of a root on three levels. The first table replaces single parts of the
 * retirement and looks at the overall answer and the reported port. The second runs the browser
 * stop against a small process table in memory, where a signal removes the entry and a later
 * inspection finds it dead. The last test starts a real Chromium and goes through the native
 * listing, inspection and signals.
 */
import { spawn } from 'node:child_process';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { stopOwnedDebugBrowsers } from './browsers/index.ts';
import type { BrowserProcessRow } from './browsers/ownership.ts';
import { type BrowserProcessOps, stopOwnedBrowserSnapshot } from './browsers/stop.ts';
import { type RetirementParts, retireRootRuntimes } from './retire.ts';

const stranger = async () => ({ clean: false, cause: 'port-owner-mismatch', portConflict: 8642 }) as const;

// Columns are the name, the replaced parts, the expected answer and the port that must be
// reported. Strangers on both gateways make two conflicts and two unclean answers, so the port is
// reported; a dashboard that stays makes three unclean answers, and it isn't.
test.each<[string, Partial<RetirementParts>, boolean, number?]>([
  ['all ends', {}, true],
  ['a gateway is on its way up', { gatewayState: () => 'pending' }, false],
  ['a stranger has the port', { stopGateway: stranger }, false, 8642],
  [
    'a stranger, and a worker that stays',
    { stopGateway: stranger, stopDashboards: async () => ({ clean: false }) },
    false,
  ],
  ['the office stays', { stopOffice: async () => ({ clean: false }) }, false],
  ['the profiles can’t be listed', { gatewayProfiles: () => JSON.parse('') }, false],
])('retiring a root: %s', async (_, given, clean, port) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const conflict = vi.fn();
  const parts: RetirementParts = {
    deleteSavedRelayToken() {},
    forgetRelayToken() {},
    gatewayProfiles: () => ['default', 'work'],
    gatewayState: () => 'tracked',
    stopGateway: async () => ({ clean: true, cause: 'retired' }),
    stopDashboards: async () => ({ clean: true }),
    stopOffice: async () => ({ clean: true }),
    stopCommands: async () => ({ clean: true }),
    // Without roots there is no folder to find, so this never lists the real processes.
    stopBrowsers: () => stopOwnedDebugBrowsers([]),
    ...given,
  };
  expect(await retireRootRuntimes(parts, conflict)).toBe(clean);
  // Two gateways conflict, yet the port is reported once.
  expect(conflict.mock.calls).toEqual(port ? [[port]] : []);
});

const OURS = '/root/chrome-debug';
/**
 * Among the given folders, but canonicalize below refuses it: a browser here counts as unknown and
 * keeps the result from being clean.
 */
const LINK = '/root/profiles/work/chrome-debug';
const browser = (folder = OURS, ...more: string[]): BrowserProcessRow => ({
  pid: 10,
  ppid: 2,
  image: 'chrome',
  start: 100,
  argv: ['/bin/chrome', '--remote-debugging-port=9222', `--user-data-dir=${folder}`, ...more],
});
/**
 * Its start of 101 isn't before the browser's 100, as a captured child requires, and being later
 * it gets its signal first.
 */
const child = { ...browser(OURS, '--type=renderer'), pid: 11, ppid: 10, start: 101 };

// Only the keys named in the last column are compared. In the reused pid's row the inspection
// reports start 7 instead of 100, so the process counts as gone before any signal.
test.each<[string, BrowserProcessRow[], Partial<BrowserProcessOps>, object]>([
  ['ours ends, children first', [browser(), child], {}, { clean: true, matched: 1, signalled: [11, 10] }],
  ['the user’s own is left alone', [browser('/home/chrome')], {}, { clean: true, signalled: [] }],
  ['so is one with two folders', [browser(OURS, '--user-data-dir=/x')], {}, { clean: true, signalled: [] }],
  ['and a child without its browser', [child], {}, { clean: true, signalled: [] }],
  ['one behind a link is not proved', [browser(LINK)], {}, { clean: false, signalled: [] }],
  ['one that resists survives', [browser()], { signal() {} }, { clean: false, survivors: [10] }],
  [
    'a reused pid gets no signal',
    [browser()],
    { inspect: async () => ({ ...browser(), start: 7 }) },
    { signalled: [] },
  ],
  ['no inventory', [browser()], { snapshot: async () => null }, { clean: false, unverified: 1, signalled: [] }],
  ['no answer in time', [browser()], { inspect: () => new Promise(() => {}) }, { clean: false, signalled: [] }],
])('debug browsers: %s', async (_, rows, given, result) => {
  const alive = new Map(rows.map((row) => [row.pid, row]));
  const ops: BrowserProcessOps = {
    snapshot: async () => [...alive.values()],
    inspect: async (pid) => alive.get(pid) ?? 'dead',
    signal: (pid) => void alive.delete(pid),
    sleep: async () => {},
    // The clock stands still, so only the real 50 ms timer can end a step that never answers.
    now: () => 0,
    ...given,
  };
  const canonicalize = (folder: string) => (folder === OURS ? folder : null);
  const options = { platform: 'linux', canonicalize, budgetMs: 50 } as const;
  expect(await stopOwnedBrowserSnapshot([OURS, LINK], ops, options)).toMatchObject(result);
});

test.skipIf(!existsSync('/usr/bin/chromium'))(
  'a real browser is found and ended, also in a folder with an odd name',
  async () => {
    // The space and the non-Latin letters must survive the listing and the matching of folder
    // names.
    const root = mkdtempSync(join(tmpdir(), 'quorvel 数据 '));
    const words = ['--headless', '--no-sandbox', '--remote-debugging-port=9', `--user-data-dir=${root}/chrome-debug`];
    const started = spawn('/usr/bin/chromium', [...words, 'about:blank'], { stdio: 'ignore' });
    // Registered before the first expectation, so a failure leaves neither process nor folder
    // behind.
    onTestFinished(() => {
      started.kill('SIGKILL');
      rmSync(root, { recursive: true, force: true, maxRetries: 5 });
    });
    // The stop skips the listing while the folder doesn't exist, so the browser must have made it
    // first.
    await expect.poll(() => existsSync(join(root, 'chrome-debug/Default'))).toBe(true);
    // Children may be signalled too, so the list is only searched for the browser's pid.
    expect((await stopOwnedDebugBrowsers([root])).signalled).toContain(started.pid);
    await expect.poll(() => stopOwnedDebugBrowsers([root])).toMatchObject({ clean: true, matched: 0 });
  },
);
