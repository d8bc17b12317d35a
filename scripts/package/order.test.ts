/*
 * Runs the reading of orders and the filling of mirrors against real files: one temporary folder
 * holds generated keys, a built engine and copies of it with one wrong start-up entry each. The
 * setup makes them once for all tests, and `order` writes a settings file there on every call. A
 * table checks what is refused, and two tests follow releases into the resources and onto the
 * mirrors. As they share the folder, a new test needs names of its own in it.
 */
import { execFileSync } from 'node:child_process';
import { cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { buildEnginePayload } from '../engine-payload.ts';
import { layOutRelease, readRelease } from '../engine-release.ts';
import { prepareMirrors } from './mirror-folders.ts';
import { readOrder } from './order.ts';
import { emptySettings } from './settings.ts';

/**
 * Set in `beforeAll`, but vitest evaluates the table below earlier, when it collects the tests. So
 * the table holds bare names, and `path` may be called only from within hooks and tests.
 */
let folder: string;
const path = (name: string) => join(folder, name);
const openssl = (...words: string[]) => execFileSync('openssl', words, { encoding: 'utf8' });

/** A release whose list of start-up files is wrong in one place. */
function withStartUpFile(release: string, wrong: object): void {
  cpSync(path('engine'), path(release), { recursive: true });
  const file = path(`${release}/engine-startup-files.json`);
  const { label, files } = JSON.parse(readFileSync(file, 'utf8'));
  // `wrong` is spread last, so it wins. A field set to undefined is left out by `JSON.stringify`:
  // `{ size: undefined }` yields an entry without a size.
  const changed = files.map((it: { path: string }) => (it.path === 'ostrel_cli/main.py' ? { ...it, ...wrong } : it));
  writeFileSync(file, JSON.stringify({ label, files: changed }));
}

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'package-order-'));
  // Only key.pem belongs to the `updateKey` in `complete`; other.pem is of the same kind, so its
  // row tests the mismatch alone.
  for (const key of ['key.pem', 'other.pem']) openssl('genpkey', '-algorithm', 'ed25519', '-out', path(key));
  await buildEnginePayload(path('engine'));
  withStartUpFile('mixed', { sha256: '0'.repeat(64) });
  withStartUpFile('unlisted', { path: 'ostrel_cli/start.py' });
  withStartUpFile('patched', { path: 'ostrel_cli/web_server.py' });
  withStartUpFile('half-described', { size: undefined });
  // Without `force` this throws if the build brought no install.ps1, so the setup stops rather
  // than let the `--windows` row test nothing.
  rmSync(path('engine/install.ps1'));
});
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * What is left out here, such as `codeSender`, comes from the checkout's settings. This is a
 * function since key.pem exists only after `beforeAll`. The second mirror ends in a slash, which
 * must vanish from its folder's name, two.test_quorvel.
 */
const complete = () => ({
  mirrors: ['https://one.test/quorvel', 'https://two.test/quorvel/'],
  serviceHost: 'https://service.test',
  updateKey: openssl('pkey', '-in', path('key.pem'), '-pubout'),
  officeRepository: 'https://git.test/office.git',
});

/**
 * `words` come after the file's own `--settings`, and `parseArgs` keeps the last value, so a row
 * can name other settings.
 */
function order(settings: object, ...words: string[]) {
  writeFileSync(path('maker.json'), JSON.stringify({ ...complete(), ...settings }));
  return readOrder(['--settings', path('maker.json'), ...words]);
}

// Each reason matches only a part of the message, which may join several faults. The row with
// misspelt names needs two of them in one text, so it also shows that checking goes on after the
// first.
test.each<[string, object, string[], RegExp]>([
  ['a service on plain http', { serviceHost: 'http://service.test' }, [], /serviceHost must begin with https/],
  ['a service with a port', { serviceHost: 'https://service.test:443' }, [], /serviceHost must be a host alone/],
  ['no service', { serviceHost: 'https://service.quorvel.example' }, ['--online'], /serviceHost is missing/],
  ['one mirror', { mirrors: ['https://one.test'] }, ['--online'], /two different addresses/],
  ['a misspelt name', { dashScopeKey: 'x', community: { site: '' } }, [], /setting dashScopeKey; .*community\.site/],
  ['a number for a text', { registry: { files: 1 } }, [], /registry\.files must be of type string/],
  ['the private key', { updateKey: 'PRIVATE' }, ['--online'], /updateKey must be the public half/],
  ['a key of somebody else', {}, ['--online', '--key', 'other.pem'], /other\.pem doesn't belong to updateKey/],
  ['an update of the offline edition', {}, ['--key', 'key.pem'], /--key goes with --online/],
  ['an engine of another name', { engineRef: 'v2' }, ['--engine', 'engine'], /calls itself v0.*engineRef\) v2/],
  ['an engine without an installer', {}, ['--engine', 'engine', '--windows'], /has no install\.ps1/],
  ['a list of another engine', {}, ['--engine', 'mixed'], /describes another ostrel_cli\/main\.py than its payload/],
  ['a start-up file that is never installed', {}, ['--engine', 'unlisted'], /names ostrel_cli\/start\.py, which/],
  [
    'a start-up file that changes later',
    {},
    ['--engine', 'patched'],
    /names ostrel_cli\/web_server\.py, which Quorvel/,
  ],
  ['a start-up file without its size', {}, ['--engine', 'half-described'], /needs .* for ostrel_cli\/main\.py/],
  ['the stand-in engine on Windows', {}, ['--windows'], /--windows goes with --engine/],
  ['settings that are missing', {}, ['--settings', 'nowhere.json'], /There is no file .*nowhere\.json/],
  ['no engine at all', {}, ['--engine', 'nowhere'], /nowhere is no folder/],
])('%s is refused', async (_, settings, words, reason) => {
  const inFolder = words.map((word) => (word.startsWith('--') ? word : path(word)));
  await expect(order(settings, ...inFolder)).rejects.toThrow(reason);
});

test("a release's own runner is shipped in place of the stand-in's", () => {
  const runner = 'pairing/pairing_runner.py';
  for (const [place, text] of Object.entries({ resources: "the stand-in's", release: 'its own' })) {
    mkdirSync(path(`${place}/pairing`), { recursive: true });
    writeFileSync(path(`${place}/${runner}`), text);
  }
  layOutRelease(readRelease(path('release')), path('resources'), false);
  expect(readFileSync(path(`resources/${runner}`), 'utf8')).toBe('its own');
});

test('a given release keeps its name and lists, and each mirror gets all that it gives away', async () => {
  cpSync(path('engine'), path('acme'), { recursive: true });
  // Without this file the release goes by `engineRef`, hence releases/acme-7 below.
  rmSync(path('acme/engine-release.json'));
  const asked = await order({ engineRef: 'acme-7' }, '--online', '--engine', path('acme'));
  expect(emptySettings(asked.settings, true)).toContain('community.website');
  const notices = '{"announcements":[{"id":"one","text":"Hello"}]}';
  // The first run writes the notices and an empty plaza/index.json. The second is given neither:
  // it finds both files and leaves them, but only plaza/index.json still holds the empty text, so
  // only that is reported.
  await prepareMirrors({ ...asked, announcements: notices }, path('mirrors'));
  const { folders, installerSha256, empty } = await prepareMirrors(asked, path('mirrors'));
  expect(empty, 'the notices of an earlier run stay').toEqual(['plaza/index.json']);
  expect(folders).toEqual([path('mirrors/one.test_quorvel'), path('mirrors/two.test_quorvel')]);
  for (const mirror of folders) {
    const installer = join(mirror, 'releases/acme-7/install.sh');
    expect(openssl('dgst', '-sha256', '-r', installer)).toContain(installerSha256['install.sh']);
    const [payload = ''] = /releases\/acme-7\/payload-\w+\.tar\.gz/.exec(readFileSync(installer, 'utf8')) ?? [];
    expect([payload, 'announcements.json', 'plaza/index.json'].map((name) => existsSync(join(mirror, name)))).toEqual([
      true,
      true,
      true,
    ]);
  }
  // Publishing into new folders must yield the same digests as before.
  expect(await prepareMirrors(asked, path('again')), 'installers given away stay right').toMatchObject({
    installerSha256,
  });
  // The mirrors already hold acme-7 with the former installer, so the same name with other content
  // must be refused. This stays last, since it changes the engine that the steps above publish.
  writeFileSync(path('acme/install.sh'), 'exit');
  await expect(prepareMirrors(asked, path('mirrors'))).rejects.toThrow(/another engine called acme-7/);
});
