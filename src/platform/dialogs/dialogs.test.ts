/*
 * Checks the dialogs in the window of one trial, and the system's choosers and error box with
 * small shell scripts put first on the path. A test of a window starts the call without awaiting
 * it, takes the window from the trial, acts in it and only then awaits the answer; awaiting first
 * would wait forever. All tests share the trial, and dialogs take turns, so each test has to
 * finish the dialogs it opens.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startTrial, type Trial } from '../testing/trial.fixture.ts';
import { chooseWithSystem } from './choose.ts';
import { showErrorBox } from './error-box.ts';

let trial: Trial;
beforeAll(async () => {
  trial = await startTrial('<button onclick="globalThis.pressed = true">press</button>');
});
afterAll(() => trial.end());

const question = { message: 'Really?', detail: '<b>all</b>', buttons: ['No', 'Only now', 'Always'], cancel: 0 };

test('a question blocks the window until it is answered', async () => {
  const answer = trial.platform.dialogs.ask(question);
  const dialog = await trial.dialog();
  expect(await dialog.read('document.body.innerText')).toContain('<b>all</b>');
  // Pressed twice in this test: now the blocked page must not notice, and after the answer the
  // same press must count, which proves that the button works at all.
  await trial.click('button');
  expect(await trial.inPage('globalThis.pressed')).toBe(undefined);
  // The answer is the button's index, so "Only now" gives 1.
  await dialog.act(`document.querySelectorAll('button')[1].click()`);
  expect(await answer).toBe(1);
  await trial.click('button');
  expect(await trial.inPage('globalThis.pressed')).toBe(true);
});

test('a text longer than the screen begins at its start, with the buttons in sight and in the window’s colours', async () => {
  // Set on the page alone, so on a light system the dialog can be dark only by taking over the
  // page's scheme.
  await trial.inPage(`document.documentElement.style.colorScheme = 'dark'`);
  // 500 lines exceed the 0.8 of the screen's height to which a dialog may grow, so the text has to
  // scroll.
  const answer = trial.platform.dialogs.ask({ ...question, detail: 'One more line\n'.repeat(500) });
  const dialog = await trial.dialog();
  const seen = `(() => {
    const { top, bottom } = document.querySelector('button').getBoundingClientRect();
    return [scrollY, top > 0 && bottom < innerHeight, innerHeight < screen.availHeight, matchMedia('(prefers-color-scheme: dark)').matches];
  })()`;
  // Polled, because the window gets its final height and colours only after it has opened.
  await expect.poll(() => dialog.read(seen)).toEqual([0, true, true, true]);
  await dialog.act(`document.querySelector('button').click()`);
  await answer;
});

test('in a dialog the browser’s keys do nothing, while copying and moving go on', async () => {
  const answer = trial.platform.dialogs.ask(question);
  const dialog = await trial.dialog();
  // dispatchEvent gives false once a handler has called preventDefault, hence the negation.
  const stopped = (init: object) =>
    dialog.read(`!document.body.dispatchEvent(new KeyboardEvent('keydown',
      { bubbles: true, cancelable: true, ...${JSON.stringify(init)} }))`);
  expect(await stopped({ key: 'F5', code: 'F5' })).toBe(true);
  // On a Cyrillic layout the key is no Latin letter, so the handler takes the R from the code
  // "KeyR".
  expect(await stopped({ key: 'к', code: 'KeyR', ctrlKey: true })).toBe(true);
  expect(await stopped({ key: 'c', code: 'KeyC', ctrlKey: true })).toBe(false);
  expect(await stopped({ key: 'ArrowLeft', code: 'ArrowLeft', ctrlKey: true })).toBe(false);
  dialog.close();
  await answer;
});

test('closing a dialog cancels it, and the next one waits for its turn', async () => {
  // The first question cancels with 2, so its result cannot be confused with the 0 of the second
  // one's first button.
  const both = Promise.all([
    trial.platform.dialogs.ask({ ...question, cancel: 2 }),
    trial.platform.dialogs.ask(question),
  ]);
  const first = await trial.dialog();
  first.close();
  // Reading fails once the window is gone. Only then is the next dialog sure to be the second
  // question's.
  await expect.poll(() => first.read('1').catch(() => 'closed')).toBe('closed');
  await (await trial.dialog()).act(`document.querySelector('button').click()`);
  expect(await both).toEqual([2, 0]);
});

test('a page that is busy for long shows its dialog late, and nobody has cancelled it', async () => {
  // Not awaited, since that would last until the loop is over. The dialog is opened from within
  // this page and so has to wait for it.
  void trial.inPage('for (const end = Date.now() + 6000; Date.now() < end; );');
  const answer = trial.platform.dialogs.ask(question);
  await (await trial.dialog()).act(`document.querySelectorAll('button')[2].click()`);
  expect(await answer).toBe(2);
});

test('a password comes from the page that was given', async () => {
  const page = `<!doctype html><meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
    <form><input type=password><button type=button>Cancel</button><button>Go on</button></form>`;
  const given = trial.platform.dialogs.password({ page });
  // The quotes and the blank must arrive unchanged. The second button has no type and therefore
  // submits the form.
  await (await trial.dialog()).act(
    `document.querySelector('input').value = 'a "b'; document.querySelectorAll('button')[1].click()`,
  );
  expect(await given).toBe('a "b');
  const refused = trial.platform.dialogs.password({ page });
  await (await trial.dialog()).act(`document.querySelector('button').click()`);
  expect(await refused).toBe(null);
});

test('without a chooser of the system, our own list takes its place', async () => {
  // Paths are compared as text below, so links in the temporary folder's own path are resolved
  // first.
  const folder = realpathSync(trial.folder);
  mkdirSync(join(folder, 'inner'));
  writeFileSync(join(folder, 'inner', 'a.zip'), '');
  // Serves twice: the zip filter must hide it, and saving under its name must ask before
  // replacing.
  writeFileSync(join(folder, 'inner', 'b.txt'), '');
  const { dialogs } = trial.platform;
  const type = (text: string) =>
    `document.querySelector('#path').value = ${JSON.stringify(text)}; document.querySelector('#choose').click()`;
  const names = `[...document.querySelectorAll('li')].map((item) => item.textContent)`;

  /** Typing before the first list is there would be in vain. */
  const listed = async () => {
    const shown = await trial.dialog();
    await expect.poll(() => shown.read(names)).toContain('..');
    return shown;
  };
  const file = dialogs.file({ name: 'Archive', extensions: ['zip'] });
  let dialog = await listed();
  await dialog.act(type(join(folder, 'inner')));
  // When a file is wanted, entering a folder only lists it.
  await expect.poll(() => dialog.read(names)).toEqual(['..', 'a.zip']);
  // Item 0 is "..", so item 1 is a.zip.
  await dialog.act(`document.querySelectorAll('li')[1].click()`);
  expect(await file).toBe(join(folder, 'inner', 'a.zip'));

  const chosen = dialogs.folder();
  dialog = await listed();
  await dialog.act(type(join(folder, 'inner')));
  expect(await chosen).toBe(join(folder, 'inner'));

  const saved = dialogs.save({ name: 'b.txt' });
  dialog = await listed();
  // The name exists, so the first press only turns the button into "Replace"; the second one
  // saves.
  await dialog.act(type(join(folder, 'inner', 'b.txt')));
  await expect.poll(() => dialog.read(`document.querySelector('#choose').textContent`)).toBe('Replace');
  await dialog.act(`document.querySelector('#choose').click()`);
  expect(await saved).toBe(join(folder, 'inner', 'b.txt'));
});

/** Programs of this and other systems, first on the path while `use` runs. */
async function withPrograms(scripts: Record<string, string>, use: (folder: string) => unknown): Promise<void> {
  // A script can write to FOLDER, which becomes this folder's path, and the test reads the traces
  // there.
  const folder = mkdtempSync(join(tmpdir(), 'programs-'));
  for (const [name, script] of Object.entries(scripts))
    writeFileSync(join(folder, name), `#!/bin/sh\n${script.replaceAll('FOLDER', folder)}\n`, { mode: 0o755 });
  // The old path stays behind the new folder, because the scripts themselves need programs such as
  // touch and sleep.
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
  try {
    await use(folder);
  } finally {
    // Also undoes what `use` has stubbed, even when an expectation in it fails.
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true });
  }
}

// The slash behind a folder is cut, but the root keeps its own. Empty output with code 0 and the
// command's `closed` code both mean cancelled (null); any other code means that no chooser was
// seen (undefined).
test.each<[NodeJS.Platform, string, string, string | null | undefined]>([
  ['darwin', 'osascript', 'echo /Users/ada/Notes/', '/Users/ada/Notes'],
  ['darwin', 'osascript', 'echo', null],
  ['darwin', 'osascript', 'exit 1', undefined],
  ['win32', 'powershell.exe', 'exit 7', null],
  ['win32', 'powershell.exe', 'exit 1', undefined],
  ['win32', 'powershell.exe', 'printf /', '/'],
  ['linux', 'zenity', 'exit 1', null],
])('on %s a chooser of the system (%s: %s) gives %s', async (platform, program, script, expected) => {
  await withPrograms({ [program]: script }, async () => {
    expect(await chooseWithSystem({ kind: 'folder' }, { onOpen() {} }, platform)).toBe(expected);
  });
});

test('where the system may show no error box, the browser does', async () => {
  // This chromium writes its arguments to a file, where the page can be read from the data
  // address.
  const programs = { 'powershell.exe': 'exit 1', chromium: `echo "$*" > 'FOLDER/shown'` };
  await withPrograms(programs, (folder) => {
    vi.stubEnv('QUORVEL_HEADLESS', '');
    showErrorBox('Quorvel could not start', 'Because of this', 'win32');
    const shown = readFileSync(join(folder, 'shown'), 'utf8');
    expect(decodeURIComponent(shown)).toContain('<p>Because of this</p>');
    expect(shown).toContain('--edge-skip-compat-layer-relaunch');
  });
});

test.runIf(process.platform === 'linux')('a chooser that lies behind the window comes back to the front', async () => {
  // The first run leaves a mark and stays open; the second finds the mark and answers at once.
  // With exec the sleep takes the shell's place, so aborting ends it directly. The blank behind
  // "/chosen" must survive, as only the line's end is cut.
  const zenity = `[ -e FOLDER/opened ] && echo '/chosen ' || { touch FOLDER/opened; exec sleep 30; }`;
  await withPrograms({ zenity }, async (folder) => {
    const raise = vi.fn<(now: () => void) => void>();
    const chosen = chooseWithSystem({ kind: 'folder' }, { onOpen: raise });
    await expect.poll(() => existsSync(join(folder, 'opened'))).toBe(true);
    raise.mock.lastCall?.[0](); // The second press of a double click.
    // Just over the 1000 ms during which presses are ignored.
    await wait(1100);
    // Still one opening, so the early press started nothing anew.
    expect(raise).toHaveBeenCalledTimes(1);
    // Now the running chooser is aborted and the same command starts again, which gives the path.
    raise.mock.lastCall?.[0]();
    expect(await chosen).toBe('/chosen ');
  });
});
