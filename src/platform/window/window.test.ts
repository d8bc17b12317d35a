/*
 * Tries the window layer against a real browser: values, failures, events and ports on the wire,
 * then navigation, keys, menus, files, the clipboard and crashes. One trial is started for the
 * whole file, and most tests act on its page from inside through `inPage` and on the main process
 * through `trial.platform`. Since a channel takes one handler only, each test registers names of
 * its own. Changes to the page stay for later tests, and the last test ends the shared trial, so
 * order matters.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { findBrowser } from '../browser/find.ts';
import type { Host } from '../browser/host.ts';
import { MODIFIER, startTrial, type Trial } from '../testing/trial.fixture.ts';
import type { Caller, Port } from '../types.ts';
import type { OpenWindow } from './open-window.ts';

let trial: Trial;
/** A browser that notes what it is given when it is started without our pipe. */
const programs = mkdtempSync(join(tmpdir(), 'quorvel-programs-'));
const given = join(programs, 'given');
/** Another site, in a frame of our page. It counts what reaches it. */
const visits: string[] = [];
/**
 * Whatever is asked for, the answer is a script that posts the names of all its globals to the
 * parent, so a frame test can search them for ours.
 */
const elsewhere = createServer((request, response) => {
  visits.push(request.url ?? '');
  response
    .setHeader('content-type', 'text/html')
    .end('<script>parent.postMessage(Object.keys(self).join(), "*")</script>');
});
let site = '';

// The steps depend on each other: the port is known only once the server listens, the page's links
// need that port, and the PATH must be changed before the trial starts.
beforeAll(async () => {
  await new Promise<void>((done) => elsewhere.listen(0, '127.0.0.1', done));
  site = `http://127.0.0.1:${(elsewhere.address() as AddressInfo).port}`;
  // With the pipe's flag the script turns into the real browser. Without it, it only appends its
  // arguments in brackets to the file: one address gives `[address]`, none gives `[]`.
  const script = `#!/bin/sh\ncase "$*" in *--remote-debugging-pipe*) exec '${findBrowser()}' "$@";; esac\necho "[$*]" >> '${given}'\n`;
  writeFileSync(join(programs, 'chromium'), script, { mode: 0o755 });
  vi.stubEnv('PATH', `${programs}:${process.env.PATH}`);
  trial = await startTrial(`
    <script>globalThis.early = { args: page.args, search: location.search }</script>
    <a id=link href="${site}/link">link</a> <a id=blank target=_blank href="${site}/blank">blank</a>
    <form id=form action="${site}/form"><button>send</button></form>
    <p id=text>Some text</p><input id=field><input id=file type=file>`);
});
afterAll(async () => {
  await trial.end();
  elsewhere.close();
  vi.unstubAllEnvs();
  rmSync(programs, { recursive: true });
});

test('the page knows its arguments before its own scripts run', async () => {
  expect(await trial.inPage('early')).toEqual({ args: { tag: 'one', flag: true }, search: '?from=trial' });
});

test('values arrive as what they were, in both directions', async () => {
  const seen: unknown[][] = [];
  // Sends everything back, so one call tests both directions: `seen` holds what reached the main
  // process, `kinds` what came back to the page.
  trial.platform.requests.handle('echo', (_, ...values) => {
    seen.push(values);
    return values;
  });
  const kinds = await trial.inPage(`page.call('echo', undefined, null, '', 0, { gone: undefined, none: null }, NaN,
      new Uint8Array([1, 255]), new Uint8Array([7]).buffer, { $: 'bytes', v: 'x' }, '\\u2028 中文 \\0')
    .then((all) => all.map((value) => value === null ? 'null' : value?.constructor?.name + ':' + (value?.byteLength ?? JSON.stringify(value))))`);
  expect(seen[0]).toEqual([
    undefined,
    null,
    '',
    0,
    { gone: undefined, none: null },
    Number.NaN,
    new Uint8Array([1, 255]),
    new Uint8Array([7]).buffer,
    { $: 'bytes', v: 'x' },
    '\u2028 中文 \0',
  ]);
  // The page describes each value by its constructor and its byte length or JSON. JSON has no NaN,
  // hence `Number:null`, and it leaves out `gone`, which is undefined.
  expect(kinds).toEqual([
    'undefined:undefined',
    'null',
    'String:""',
    'Number:0',
    'Object:{"none":null}',
    'Number:null',
    'Uint8Array:2',
    'ArrayBuffer:1',
    'Object:{"$":"bytes","v":"x"}',
    `String:${JSON.stringify('\u2028 中文 \0')}`,
  ]);
});

test('a failure names its channel, and a long answer arrives whole', async () => {
  trial.platform.requests.handle('broken', () => Promise.reject(new Error('root-locked')));
  // The handler itself succeeds with a function as its value. Packing that value fails inside the
  // same `try`, so the page still hears a failure instead of waiting forever.
  trial.platform.requests.handle('unsendable', () => () => 1);
  // 300,000 characters are more than LONG_ANSWER, which is 262,144, so the page is told to fetch
  // this answer.
  trial.platform.requests.handle('long', () => ({ text: '长'.repeat(300_000), none: undefined }));
  const failure = (channel: string) => trial.inPage(`page.call('${channel}').catch((error) => error.message)`);
  expect(await failure('broken')).toBe("Error invoking remote method 'broken': root-locked");
  expect(await failure('nobody')).toBe("Error invoking remote method 'nobody': No handler registered for 'nobody'");
  expect(await failure('unsendable')).toContain("can't be sent");
  expect(await trial.inPage(`page.call('long').then(({ text }) => text.length)`)).toBe(300_000);
});

test('an answer beyond what the browser takes at once arrives in pieces', async () => {
  // 图 takes three bytes in UTF-8 and x one, so a picture has 40,000,000 bytes and the two together
  // 80,000,000. With pieces of 33,554,432 bytes that makes three, and a border may fall inside a
  // character.
  const picture = '图x'.repeat(10_000_000);
  trial.platform.requests.handle('huge', () => [picture, picture]);
  expect(await trial.inPage(`page.call('huge').then(([, last]) => last.length + last.slice(-3))`)).toBe('20000000x图x');
  // An event can't be fetched in pieces: its 40,000,000 characters exceed LONGEST_MESSAGE, and
  // `send` throws before anything is delivered.
  expect(() => trial.window.send('huge', picture, picture)).toThrow('Too long');
});

test('events keep their order, and one failing listener stops no other', async () => {
  // The throwing listener is added first, so the second one hears the events only if the error is
  // held back. The closing 0 keeps a function from being the result.
  await trial.inPage(`globalThis.heard = []; page.on('tick', () => { throw new Error('mine') });
    globalThis.off = page.on('tick', (n) => heard.push(n)); 0`);
  for (let n = 0; n < 500; n++) expect(trial.window.send('tick', n)).toBe(true);
  expect(await trial.inPage('heard')).toEqual(Array.from({ length: 500 }, (_, n) => n));
  await trial.inPage('off()');
  trial.window.send('tick', 500);
  expect(await trial.inPage('heard.length')).toBe(500);
});

test('a port carries messages both ways and both ends hear its end', async () => {
  // Carries the main process's end of the port out of the handler, for the steps below.
  const opened = Promise.withResolvers<{ port: Port; from: Caller; offer: unknown }>();
  trial.platform.requests.openPort('line', (from, port, offer) => {
    port.onMessage = (value) => port.post(`${value}!`);
    opened.resolve({ port, from, offer });
  });
  await trial.inPage(`globalThis.port = page.openPort('line', 'offer'); globalThis.said = [];
    port.onMessage = (value) => said.push(value); port.onClose = () => said.push('closed'); port.post('a'); port.post('b')`);
  const { port, from, offer } = await opened.promise;
  expect(offer).toBe('offer');
  await expect.poll(() => trial.inPage('said')).toEqual(['a!', 'b!']);
  port.close();
  await expect.poll(() => trial.inPage('said')).toEqual(['a!', 'b!', 'closed']);

  const left = Promise.withResolvers<void>();
  trial.platform.requests.openPort('second', (_, second) => {
    second.onClose = left.resolve;
  });
  // This port stays open on purpose: the reload ends the document, which closes its ports, and
  // that is what `left` waits for.
  await trial.inPage(`page.openPort('second'); 0`);
  expect(from.gone).toBe(false);
  // Listens before the reload, so that the event can't be missed. Asking for `left` after it is
  // still in time, because `reload` acts only in a later microtask.
  const loaded = trial.next('loaded');
  trial.window.reload();
  await Promise.all([left.promise, trial.next('left'), loaded]);
  // `from` belongs to the document that was left. It stays gone although a new one has loaded in
  // the same window.
  expect([from.gone, from.send('tick')]).toEqual([true, false]);
  expect(await trial.inPage('page.args.tag')).toBe('one');
});

test('frames find no way to the main process', async () => {
  // The listener is in place before the frame is added, since the frame posts its message as soon
  // as it runs.
  const frame = (attribute: string) => `new Promise((done) => {
    const frame = document.createElement('iframe');
    addEventListener('message', ({ data }) => done(data), { once: true });
    frame.${attribute};
    document.body.append(frame);
  })`;
  expect(await trial.inPage(frame(`src = '${site}/frame'`))).not.toMatch(/quorvel|\bpage\b/i);
  // A srcdoc frame is no other site, but it isn't the top frame either, so the preload removes the
  // binding there and returns before it sets up anything.
  const inner = '<script>parent.postMessage([typeof __quorvelSend, typeof page].join(), "*")</script>';
  expect(await trial.inPage(frame(`srcdoc = '${inner.replaceAll('/', '\\/')}'`))).toBe('undefined,undefined');
});

// Each row has a name, the path that must be told, and the act. The form has no named fields, so
// its address ends in a bare question mark.
test.each<[string, string, (trial: Trial) => Promise<unknown>]>([
  ['a link', '/link', (t) => t.click('#link')],
  ['a link with Ctrl', '/link', (t) => t.click('#link', { modifiers: MODIFIER.ctrl })],
  ['a link with Shift', '/link', (t) => t.click('#link', { modifiers: MODIFIER.shift })],
  ['a link with the middle button', '/link', (t) => t.click('#link', { button: 'middle' })],
  ['a link to a new window', '/blank', (t) => t.click('#blank')],
  ['a form', '/form?', (t) => t.click('#form button')],
  ['a script', '/script', (t) => t.inPage(`void (location.href = '${site}/script')`)],
  ['a script that opens a window', '/open', (t) => t.inPage(`open('${site}/open')`)],
])('%s never leaves the page: the address goes outside', async (_, path, leave) => {
  // Earlier tests have visited the other site. Emptied here, the list shows at the end whether
  // this act reached it.
  visits.length = 0;
  const outside = trial.next('outside');
  await leave(trial);
  expect(await outside).toEqual([site + path]);
  expect(await trial.inPage('location.pathname')).toBe('/index.html');
  expect(visits).toEqual([]);
});

// A change of the hash and the way back stay in the same document. The window leaves such
// navigations out when it tells `left`.
test('going back inside the page leaves nothing', async () => {
  const left: string[] = [];
  const off = trial.window.on('left', () => left.push('left'));
  await trial.inPage(`location.hash = 'text'`);
  await trial.inPage(`new Promise((moved) => {
    addEventListener('popstate', () => moved(), { once: true });
    history.back();
  })`);
  off();
  expect(left).toEqual([]);
});

test('what the page leaves of the browser’s keys goes to the menu', async () => {
  const pressed: string[] = [];
  trial.platform.menus.commands({
    'CmdOrCtrl+N': () => pressed.push('new'),
    'CmdOrCtrl+K': () => pressed.push('find'),
  });
  await trial.press('n', { ctrl: true });
  await trial.press('F5');
  // From here on the page keeps Ctrl+N for itself. Had the second press reached the menu, `new`
  // would stand twice before `find`.
  await trial.inPage(`document.body.onkeydown = (event) => { if (event.key === 'n') event.preventDefault(); }; 0`);
  await trial.press('n', { ctrl: true });
  await trial.press('k', { ctrl: true });
  await expect.poll(() => pressed).toEqual(['new', 'find']);
});

test('the menu at the pointer answers the chosen command', async () => {
  const open = (key: string) => {
    // The promise stays open until a key ends the menu, so it is awaited last, after the menu has
    // been seen and the keys pressed.
    const chosen = trial.platform.menus.popup(trial.window, ['Open', 'Save']);
    return expect
      .poll(() => trial.inPage(`document.querySelector('[popover]') !== null`))
      .toBe(true)
      .then(() => trial.press('ArrowDown'))
      .then(() => trial.press(key))
      .then(() => chosen);
  };
  // The answer is an index into the labels: one step down from the first leads to Save, which is
  // 1.
  expect(await open('Enter')).toBe(1);
  expect(await open('Escape')).toBe(null);
});

test('the menu at the pointer has the colours of its page’s theme', async () => {
  const colour = async (theme: string) => {
    await trial.inPage(`void (document.documentElement.style.colorScheme = '${theme}')`);
    const closed = trial.platform.menus.popup(trial.window, ['Open']);
    const menu = `document.querySelector('[popover]')`;
    await expect.poll(() => trial.inPage(`${menu} !== null`)).toBe(true);
    const shown = await trial.inPage(`getComputedStyle(${menu}).backgroundColor`);
    await trial.press('Escape');
    // Waits until this menu has answered, so that the next call opens its own.
    await closed;
    return shown;
  };
  expect(await colour('dark')).not.toBe(await colour('light'));
  // Takes the theme off the page again for the tests that follow.
  await colour('');
});

test('a selected text can be copied with the right button', async () => {
  // Notes the selection at the moment of copying, so the test needn't read the clipboard.
  await trial.inPage(`getSelection().selectAllChildren(document.querySelector('#text'));
    document.oncopy = () => { globalThis.copied = String(getSelection()) }`);
  await trial.click('#text', { button: 'right' });
  await trial.press('Enter');
  await expect.poll(() => trial.inPage('globalThis.copied')).toBe('Some text');
});

test('only a file from the disk has a path', async () => {
  const path = join(trial.folder, 'a, 中.txt');
  writeFileSync(path, 'x');
  const target = await trial.target();
  const { result } = await target.send('Runtime.evaluate', { expression: `document.querySelector('#file')` });
  // Puts the file into the field without the browser's chooser, which a test couldn't operate.
  await target.send('DOM.setFileInputFiles', { files: [path], objectId: result.objectId });
  expect(await trial.inPage(`page.pathOf(document.querySelector('#file').files[0])`)).toBe(path);
  expect(await trial.inPage(`page.pathOf(new File(['x'], 'made up.txt'))`)).toBe('');
});

test.each([undefined, '<p>"中" <code>x</code></p>'])('the clipboard takes a text, also with %s', async (html) => {
  await trial.inPage(`document.querySelector('#field').value = ''`);
  await trial.platform.system.copy(trial.window, '"中" `x`', html);
  const target = await trial.target();
  await trial.inPage(`document.querySelector('#field').focus()`);
  // The `paste` command makes the key event carry out the edit. A text field takes plain text, so
  // the HTML beside it must not change the result.
  await target.send('Input.dispatchKeyEvent', {
    type: 'keyDown',
    key: 'v',
    code: 'KeyV',
    modifiers: 2,
    commands: ['paste'],
  });
  expect(await trial.inPage(`document.querySelector('#field').value`)).toBe('"中" `x`');
});

test('the page’s errors are told without the keys in them', async () => {
  // Waits for the line before the page writes it. The token's value must be cut out, while the
  // harmless x=1 behind it stays.
  const line = trial.next('console');
  await trial.inPage(`void console.error('failed: ws://127.0.0.1/?token=abc&x=1', { a: 1 })`);
  expect((await line)[0]).toMatchObject({
    level: 'error',
    text: expect.stringMatching(/token=…&x=1/),
    mainFrame: true,
  });
});

test('what another program gives to our browser opens in the user’s own', async () => {
  const { browser } = await (trial.window as OpenWindow).host;
  const address = `${site}/from-elsewhere`;
  for (const [url, words] of [
    [address, address],
    ['file:///etc/hostname', ''],
  ]) {
    // The script appends, so an empty file shows that exactly one program was started for this
    // address. A file's address isn't handed on, which leaves the brackets empty.
    writeFileSync(given, '');
    await browser.send('Target.createTarget', { url, newWindow: true });
    await expect.poll(() => readFileSync(given, 'utf8')).toBe(`[${words}]\n`);
  }
  // The page that was asked for must be closed again, leaving only ours. That takes a moment,
  // hence the poll.
  const pages = async () =>
    (await browser.send('Target.getTargets', { filter: [{ type: 'page' }] })).targetInfos.length;
  await expect.poll(pages).toBe(1);
  expect(visits).not.toContain('/from-elsewhere');
});

test('after a dark theme the window begins dark, and its page still follows a light computer when it wants to', async () => {
  // Found first on the PATH, this program gives a fixed answer, so the result doesn't hang on the
  // theme of the computer that runs the test.
  writeFileSync(join(programs, 'dbus-send'), '#!/bin/sh\necho "variant variant uint32 0"\n', { mode: 0o755 });
  const dark = await startTrial('<style>html { color-scheme: dark; background: black }</style>', '', 'black\ndark');
  const seesDark = () => dark.inPage(`matchMedia('(prefers-color-scheme: dark)').matches`);
  expect(await seesDark()).toBe(true);
  // The new scheme makes the page report its look, and `followComputer` then sets the media
  // feature anew. This happens after the call returns, so the next check polls.
  await dark.inPage(`void (document.documentElement.style.colorScheme = 'light dark')`);
  await expect.poll(seesDark).toBe(false);
  await dark.end();
});

/** The processes of pages, the empty one's first. */
async function pageProcesses({ browser }: Pick<Host, 'browser'>): Promise<number[]> {
  const { processInfo } = await browser.send('SystemInfo.getProcessInfo');
  const pages = processInfo.filter(({ type }: { type: string }) => type === 'renderer');
  // Takes the lowest process id for the oldest page.
  return pages.map(({ id }: { id: number }) => id).sort((one: number, other: number) => one - other);
}

async function killEmptyPage(host: Host): Promise<void> {
  const [page] = await pageProcesses(host);
  // Asks again until the browser has a page process at all.
  if (page) process.kill(page, 'SIGKILL');
  else await killEmptyPage(host);
}

/** It has its document, and stands still until it dies. */
function killPageThatTakesItsPlace(host: Host): void {
  // Wraps the promise that `load` has put there, so whoever waits for `ready` from now on also
  // waits until the processes stand still.
  host.origin.ready = host.origin.ready.then(async () => {
    const [, ...pages] = await pageProcesses(host);
    for (const page of pages) process.kill(page, 'SIGSTOP');
    setTimeout(() => pages.forEach((page) => void process.kill(page, 'SIGKILL')), 300); // it was told to show the page by then
  });
}

const deaths: [when: string, kill: (host: Host) => unknown][] = [['while the window is empty', killEmptyPage]];
// Windows can't hold a process still.
if (process.platform !== 'win32') deaths.push(['with its document in hand', killPageThatTakesItsPlace]);
// Reloading a page that was never shown goes through `startAgain`, which loads an empty page
// first. It also marks the earlier navigation as outdated, so the same death isn't told twice.
test.each(deaths)('a page whose process dies %s is loaded anew, with its end of the wire', async (_, kill) => {
  const crashed = vi.fn();
  const again = await startTrial('', '', '', (window) => {
    window.on('crashed', crashed);
    // `reload` can be passed as it is, because it doesn't use `this`.
    window.on('crashed', window.reload);
    void window.host.then(kill);
  });
  expect(await again.inPage('page.args')).toEqual({ tag: 'one', flag: true });
  expect(crashed).toHaveBeenCalledTimes(1);
  await again.end();
});

test('a crashed page is told, and a closed window takes nothing more', async () => {
  const crashed = trial.next('crashed');
  (await trial.target()).tell('Page.crash');
  expect((await crashed)[0]).toBe('crashed');
  // A crash takes away the document but not the window: nothing can be sent, yet it isn't closed.
  expect([trial.window.send('tick'), trial.window.closed]).toEqual([false, false]);
  const closed = trial.next('closed');
  // Ends the shared trial, so no test that needs it can follow. `afterAll` calls `end` once more.
  await trial.end();
  await closed;
  expect([trial.window.send('tick'), trial.window.closed]).toEqual([false, true]);
  // With no window left to show the question, the answer is the `cancel` index.
  expect(await trial.platform.dialogs.ask({ message: 'Still there?', buttons: ['Yes', 'No'], cancel: 1 })).toBe(1);
});
