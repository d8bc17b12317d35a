/*
 * Runs whole application starts against a temporary user folder and checks which switches,
 * commands and files they produce. Each start applies the fallbacks anew, and only the files in
 * that folder carry over, so several starts in one test act as successive runs on one machine. The
 * returned functions then play what happens during a run: the window appears, a child process
 * ends, or the user changes the graphics setting.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { FallbackHost } from './host.ts';
import { applyFallbacks } from './index.ts';
import type { GoneChild } from './sandbox-rules.ts';

const HOUR = 3_600_000;

/**
 * The platform is only a value handed to the fallbacks, so the Windows rules can be tested on
 * other systems too.
 */
function createMachine(platform: NodeJS.Platform) {
  const userData = mkdtempSync(join(tmpdir(), 'quorvel-fallbacks-'));
  const markerFile = join(userData, 'windows-sandbox-fallback.json');
  for (const level of ['warn', 'error', 'info'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  onTestFinished(() => {
    vi.useRealTimers().restoreAllMocks();
    rmSync(userData, { recursive: true });
  });

  async function start(more: Partial<FallbackHost> = {}) {
    const switches: string[] = [];
    // Replaced when the crash guard registers its listener, so it is called through a closure
    // below rather than returned directly.
    let gone = (_: GoneChild) => {};
    const app = {
      userData,
      version: '2',
      executable: 'C:\\Apps\\Quorvel\\quorvel.exe',
      // Keeps the order of the switches, which some expectations rely on.
      addSwitch: (name: string) => void switches.push(name),
      onChildGone(listener: typeof gone) {
        gone = listener;
      },
      relaunch: vi.fn(),
      quit: vi.fn(),
      exit: vi.fn<() => never>(),
    };
    const run = vi.fn(async () => {});
    const fallbacks = await applyFallbacks({ app, platform, argv: ['quorvel', 'main.js'], env: {}, run, ...more });
    return { ...fallbacks, app, run, switches, gone: (exitCode: number, type = 'GPU') => gone({ type, exitCode }) };
  }
  return { start, markerFile, marker: () => JSON.parse(readFileSync(markerFile, 'utf8')) };
}

/**
 * Shared objects on purpose: the sandbox test compares a row with "booting" by identity.
 */
const [booting, ok] = [{ state: 'booting' }, { state: 'ok' }];
const loop = { state: 'fallback', reason: 'boot-loop', version: '2' };
const breakpoint = { ...loop, reason: 'gpu-breakpoint' };

// A count of '1' is read as a number and becomes 2, which reaches the limit and starts the
// fallback. A fallback from version 1 is tried again under version 2, with its count at 0; if that
// attempt also shows no window, the next start gives up the sandbox at once, without a second try.
test.each([
  // found, sandboxed, written at the start, written once the window is shown
  ['damaged', true, booting, ok],
  [ok, true, booting, ok],
  [booting, true, { ...booting, bootAborts: 1 }, ok],
  [{ ...booting, bootAborts: '1' }, false, loop, loop],
  [breakpoint, false, breakpoint, breakpoint],
  [{ state: 'fallback', reason: 'whim' }, false, { state: 'fallback', version: '2' }, loop],
  [{ ...loop, version: '1' }, true, { ...booting, reprobe: true, bootAborts: 0 }, ok],
  [{ ...booting, reprobe: true, bootAborts: 0 }, false, loop, loop],
])('a start on Windows that finds %j', async (found, sandboxed, atStart, afterWindow) => {
  const { start, markerFile, marker } = createMachine('win32');
  writeFileSync(markerFile, JSON.stringify(found));
  const { switches, run, windowShown } = await start();
  expect([switches, marker()]).toEqual([sandboxed ? [] : ['no-sandbox'], atStart]);
  const grant = ['icacls', ['C:\\Apps\\Quorvel', '/grant', '*S-1-15-2-2:(OI)(CI)(RX)', '/T', '/C', '/Q']];
  // Identity, not equality: { ...booting, bootAborts: 1 } is another object, so the grant is
  // expected there as well, though that start still keeps the sandbox.
  expect(run.mock.calls).toEqual(atStart === booting ? [] : [grant]);
  windowShown();
  expect(marker()).toEqual(afterWindow);
});

test('a refused grant lets the start go on; a marker that can’t be written doesn’t', async () => {
  const { start, markerFile } = createMachine('win32');
  // Leaves "booting" behind, as no window is shown; that makes the next start run the grant, which
  // is then refused.
  await start();
  await start({ run: () => Promise.reject(new Error('denied')) });
  rmSync(markerFile);
  // A folder in the marker's place makes writing it fail.
  mkdirSync(markerFile);
  await expect(start()).rejects.toThrow();
});

// The same 32 bits, read as signed and as unsigned: 2147483651 - 4294967296 = -2147483645.
test.each([-2147483645, 2147483651])('a GPU process that ends with %i relaunches once, unsandboxed', async (code) => {
  const { start, marker } = createMachine('win32');
  const first = await start();
  first.gone(code, 'Renderer');
  expect(first.app.exit).not.toHaveBeenCalled();
  first.gone(code);
  // The arguments leave out the program itself, the first word of argv.
  expect([first.app.relaunch.mock.calls, first.app.exit.mock.calls]).toEqual([[[['main.js', '--no-sandbox']]], [[0]]]);

  const second = await start({ argv: ['quorvel', 'main.js', '--no-sandbox'] });
  second.gone(code);
  second.windowShown();
  // A single switch also shows that the first run didn't note a graphics crash, which would have
  // added "disable-gpu". The marker keeps its reason although the window was shown.
  expect([second.switches, second.app.relaunch.mock.calls, marker()]).toEqual([['no-sandbox'], [], breakpoint]);
});

test('off Windows the sandbox is never given up', async () => {
  const { start, markerFile } = createMachine('linux');
  const { gone, windowShown, app } = await start();
  gone(-2147483645);
  windowShown();
  expect([existsSync(markerFile), app.relaunch.mock.calls]).toEqual([false, []]);
});

test('after a crash of the GPU process, starts do without acceleration for a day', async () => {
  const { start } = createMachine('linux');
  // Only the date is faked, so that timers and file work go on as usual.
  vi.useFakeTimers({ toFake: ['Date'] });
  (await start()).gone(15); // a log-out
  const crashing = await start();
  expect(crashing.switches).toEqual([]);
  crashing.gone(139);

  vi.setSystemTime(Date.now() + 23 * HOUR);
  const careful = await start();
  expect([careful.switches[0], careful.handlers['get-gpu-status']().offBecause]).toEqual(['disable-gpu', 'crash']);
  // Must not renew the note: the start two hours later is 25 hours after the first crash, but
  // would be only 2 after this one.
  careful.gone(139); // no driver was at work
  vi.setSystemTime(Date.now() + 2 * HOUR);
  expect((await start()).switches).toEqual([]);
});

test('the user switches acceleration off and on; the environment overrules that', async () => {
  const { start } = createMachine('linux');
  const first = await start();
  first.gone(139);
  // Switching off leaves the crash note in place; the preference is reported because it is asked
  // first.
  first.handlers['set-gpu-preference']('off');
  const { handlers } = await start();
  expect(handlers['get-gpu-status']().offBecause).toBe('preference');
  // Removes the crash note too, or the next start would still do without acceleration.
  handlers['reenable-gpu']();
  expect((await start()).switches).toEqual([]);
  expect((await start({ env: { OSTREL_DISABLE_GPU: '1' } })).handlers['get-gpu-status']().offBecause).toBe(
    'environment',
  );
});
