/*
 * Drives the updater against a local HTTP server with two mirrors, a temporary folder and a fresh
 * signing key, while settings and page events are faked. offering() builds that setup for the feed
 * and download tests, which call check(), download() and provedPackage() in this order, since each
 * needs what the one before has left. The restart tests swap the side effects for stubs that write
 * into a list and compare the whole list, so the order of steps counts as much as their absence.
 * The last tables feed fixed text to the lock and apt parsers.
 */
import { createHash, generateKeyPairSync } from 'node:crypto';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { signRelease, updateTarget } from './feed.ts';
import { complaintIn, holdsWriteLock, installPackage } from './package-manager.ts';
import { createUpdateRestart, type RestartParts } from './restart.ts';
import { createUpdates } from './updates.ts';
import { createWindowsUpdateRestart, type WindowsRestartParts } from './windows-restart.ts';

/**
 * 16 ASCII characters, so its length is also its size in bytes. 'the evil version' has 16 as well:
 * a swap between them passes a check of the size, and only the digest tells them apart.
 */
const PACKAGE = 'the next version';
const { privateKey, publicKey } = generateKeyPairSync('ed25519', {
  privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
  publicKeyEncoding: { type: 'spki', format: 'pem' },
});

const sha256 = createHash('sha256').update(PACKAGE).digest('hex');
const signedFeed = (version: string, target = updateTarget()) =>
  signRelease({ version, notes: '', file: 'next.deb', size: PACKAGE.length, sha256 }, target, privateKey);

/** The second mirror has the offer; the first is down, unless it is given a feed. */
async function offering({ first = '', version = '1.1.0', forged = {}, body = PACKAGE, target = updateTarget() } = {}) {
  // The server reads this variable at each request, so withdraw() can change the feed while it
  // runs. `forged` overwrites fields after signing, which leaves the old signature over new
  // values.
  let feed = JSON.stringify({ ...signedFeed(version, target), ...forged });
  // The first mirror answers 200 for its feed at most. A request for the package gets 503 there,
  // so a download succeeds only by going on to the second.
  const server = createServer(({ url = '' }, response) => {
    if (url.startsWith('/two/')) response.end(url.endsWith('.json') ? feed : body);
    else response.writeHead(first && url.endsWith('.json') ? 200 : 503).end(first);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const folder = await mkdtemp(join(tmpdir(), 'quorvel-updates-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }).finally(() => server.close()));
  const mirrors = ['one', 'two'].map((name) => `http://127.0.0.1:${(server.address() as AddressInfo).port}/${name}`);
  const send = vi.fn(() => true);
  const maker = async () => ({ mirrors, updateKey: publicKey });
  // With this, check() starts no download of its own, and the tests decide when one runs.
  const downloadsUnasked = async () => false;
  return {
    folder,
    send,
    withdraw: () => (feed = JSON.stringify(signedFeed('1.0.0'))),
    ...createUpdates({ version: '1.0.0', folder, maker, downloadsUnasked, send, explain: String }),
  };
}

// Versions are compared with the running 1.0.0. The two failures carry a well-formed feed whose
// signature doesn't fit: one had its digest replaced after signing, the other was signed for a
// different target.
test.each([
  ['the same version', { version: '1.0.0' }, { status: 'up-to-date' }],
  ['an older version', { version: '0.9.0' }, { status: 'up-to-date' }],
  ['a digest that was not signed', { forged: { sha256: '0'.repeat(64) } }, { status: 'failed', reason: 'signature' }],
  ["another machine's package", { target: 'riscv64' }, { status: 'failed', reason: 'signature' }],
])('a feed with %s offers nothing', async (_, given, answer) => {
  const updates = await offering(given);
  expect(await updates.check()).toMatchObject(answer);
  expect(updates.send).not.toHaveBeenCalled();
});

// The highest version must win, not the first answer: 1.0.5 is newer than 1.0.0 and still loses to
// 1.1.0. The third feed has a valid signature and the highest version, 2.0.0, but 2 << 20 spaces
// make it over 2 MiB long, and it has to be passed over for its size.
test.each([
  ['an old feed', JSON.stringify(signedFeed('1.0.0'))],
  ['a release in between', JSON.stringify(signedFeed('1.0.5'))],
  ['a feed of megabytes', JSON.stringify(signedFeed('2.0.0')) + ' '.repeat(2 << 20)],
])('a first mirror with %s does not hide the update', async (_, first) => {
  const updates = await offering({ first });
  expect(await updates.check()).toEqual({ status: 'available', version: '1.1.0' });
  expect(await updates.download()).toBe(true);
});

// Against the signed 16 bytes, 8 are too few and count as incomplete. The same length with other
// content, or more bytes than signed, counts as damaged.
test.each([
  ['the next', 'incomplete'],
  ['the evil version', 'damaged'],
  [`${PACKAGE} and more`, 'damaged'],
])('the download "%s" is %s, and nothing of it stays', async (body, code) => {
  const updates = await offering({ body });
  await updates.check();
  expect(await updates.download()).toBe(false);
  expect(updates.send).toHaveBeenLastCalledWith('update-error', code);
  expect(await readdir(updates.folder)).toEqual([]);
});

test('a package that was exchanged after its download is not installed', async () => {
  const updates = await offering();
  await updates.check();
  expect(await updates.download()).toBe(true);
  expect(await updates.provedPackage()).toMatchObject({ version: '1.1.0' });
  await writeFile(join(updates.folder, 'next.deb'), 'the evil version');
  expect(await updates.provedPackage()).toBeUndefined();
});

test('a release that its maker withdraws after the download is neither installed nor kept', async () => {
  const updates = await offering();
  await updates.check();
  expect(await updates.download()).toBe(true);
  // The feed now offers 1.0.0, the running version, so the next check() forgets the download and
  // removes the folder.
  updates.withdraw();
  expect(await updates.check()).toEqual({ status: 'up-to-date' });
  expect([await updates.provedPackage(), existsSync(updates.folder)]).toEqual([undefined, false]);
});

// The fake sudo drops its first argument and runs the rest. The fake apt-get first overwrites
// next.deb, then prints the file named by its last argument, which ends up in the log. Finding
// PACKAGE there proves that apt was handed something other than the path that can be overwritten.
test.runIf(process.platform === 'linux').each([
  ['after the last check', 'the evil version', { ok: false, exchanged: true }, ''],
  ['while apt starts', PACKAGE, { ok: true }, PACKAGE],
])('a package that is exchanged %s never reaches apt', async (_, content, answer, installed) => {
  // The apostrophe and the space would break a shell command that took the path without quoting
  // it.
  const folder = await mkdtemp(join(tmpdir(), "quorvel's apt-"));
  onTestFinished(() => rm(folder, { recursive: true }).finally(() => vi.unstubAllEnvs()));
  const programs = {
    sudo: 'shift; exec "$@"',
    'apt-get': 'cd "$(dirname "$0")"; echo evil >next.deb; for last; do :; done; cat "$last"',
  };
  for (const [name, text] of Object.entries(programs))
    await writeFile(join(folder, name), `#!/bin/sh\n${text}\n`, { mode: 0o755 });
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
  const [file, log] = [join(folder, 'next.deb'), join(folder, 'log')];
  await writeFile(file, content);
  expect(await installPackage({ ...signedFeed('1.1.0'), file }, undefined, log)).toEqual(answer);
  expect(await readFile(log, 'utf8')).toBe(installed);
});

// Each row runs the question, if asked, and then the quit. 'install right' shows that the password
// given at the question is still known at the quit. At a plain quit sudoAccepts() gets undefined,
// which this stub refuses, so nothing is installed and nobody is bothered.
test.each<[string, boolean, Partial<RestartParts>, string[]]>([
  ['the right password', true, {}, ['restart', 'install right']],
  ['a wrong password', true, { askPassword: async () => 'wrong' }, ['refused']],
  ['a cancelled question', true, { askPassword: async () => null }, []],
  ['another installation', true, { dpkgFrontendBusy: async () => true }, ['busy']],
  ['apt failing', true, { installPackage: async () => ({ ok: false }) }, ['restart', 'notInstalled']],
  [
    'an exchanged file',
    true,
    { installPackage: async () => ({ ok: false, exchanged: true }) },
    ['restart', 'exchanged'],
  ],
  ['a plain quit that would need a password', false, {}, []],
  ['a plain quit that needs none', false, { sudoAccepts: async () => 'accepted' }, ['install undefined']],
])('installing, with %s', async (_, asked, given, expected) => {
  const happened: string[] = [];
  const { restartToUpdate, installOnQuit } = createUpdateRestart({
    provedPackage: async () => signedFeed('1.1.0'),
    dpkgFrontendBusy: async () => false,
    sudoAccepts: async (password) => (password === 'right' ? 'accepted' : 'refused'),
    askPassword: async () => 'right',
    // push() returns the new length, which is at least 1, so `ok` is true here.
    installPackage: async (_, password) => ({ ok: happened.push(`install ${password}`) > 0 }),
    tell: async (notice) => happened.push(notice),
    reportDamage: () => happened.push('damaged'),
    restart: () => happened.push('restart'),
    ...given,
  });
  if (asked) await restartToUpdate();
  await installOnQuit();
  expect(happened).toEqual(expected);
});

// The quit stub only takes a note, so the test calls installOnQuit() itself. A changed download is
// reported before any quit, and the following installOnQuit() stays silent because no restart has
// begun.
test.each<[string, boolean, Partial<WindowsRestartParts>, string[]]>([
  ['asked for', true, {}, ['quit', 'next.deb /S /UPDATE /RESTART']],
  ['at a plain quit', false, {}, ['next.deb /S /UPDATE']],
  ['without a download', false, { provedPackage: async () => undefined }, []],
  ['of a changed download', true, { provedPackage: async () => undefined }, ['damaged']],
  [
    'that a virus scanner forbids',
    true,
    { startInstaller: () => Promise.reject(new Error('EACCES')) },
    ['quit', 'not installed', 'relaunch'],
  ],
])('the installer for Windows, %s', async (_, asked, given, expected) => {
  const happened: string[] = [];
  const { restartToUpdate, installOnQuit } = createWindowsUpdateRestart({
    provedPackage: async () => signedFeed('1.1.0'),
    startInstaller: async (file, words) => happened.push([file, ...words].join(' ')),
    reportDamage: () => happened.push('damaged'),
    tellNotInstalled: async () => happened.push('not installed'),
    quit: () => happened.push('quit'),
    relaunch: () => happened.push('relaunch'),
    ...given,
  });
  if (asked) await restartToUpdate();
  await installOnQuit();
  expect(happened).toEqual(expected);
});

// The device is written as major:minor in hex, so fe:01 stands for 0xfe01, and the inode in
// decimal. 42421 begins with 4242 and must not match; a lock for reading doesn't count.
test.each([
  ['1: POSIX  ADVISORY  WRITE 77 fe:01:4242 0 EOF', true],
  ['1: OFDLCK ADVISORY  WRITE -1 fe:01:4242 0 EOF', true],
  ['1: POSIX  ADVISORY  READ 77 fe:01:4242 0 EOF', false],
  ['1: POSIX  ADVISORY  WRITE 77 fe:01:42421 0 EOF', false],
])('the lock %s makes the package manager busy: %s', (line, busy) => {
  expect(holdsWriteLock(`${line}\n`, { dev: 0xfe01n, ino: 4242n })).toBe(busy);
});

// Where both complain, dpkg's own reason wins over apt's closing line, without its indent and
// carriage return.
test.each([
  ['Unpacking\r\ndpkg: error processing archive /q.deb (--unpack):\r\n no room\r\nE: Sub-process failed\n', 'no room'],
  ['Reading\nE: Unmet dependencies.\n', 'Unmet dependencies.'],
  ['Reading\n', undefined],
])('of what apt wrote, %j, the user is told %j', (output, reason) => {
  expect(complaintIn(output)).toBe(reason);
});
