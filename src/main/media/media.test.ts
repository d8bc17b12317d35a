/*
 * Checks how media sources are classified, named, opened and saved, mostly with real files and
 * links on disk. Tables cover the pure functions `mediaPlace`, `bareFileName` and `mayRun`; the
 * other tests work in a temporary folder that is made before and deleted after each of them. The
 * system's own programs, dialogs and menus are replaced by stubs, so nothing is really opened.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { bareFileName, mediaPlace } from '../../shared/media.ts';
import { createMedia } from './handlers.ts';
import { mayRun, openWithoutRunning } from './open.ts';
import { saveMedia } from './save.ts';
import { createTemporaryMedia } from './temporary.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'quorvel-media-'));
});
afterEach(() => rm(folder, { recursive: true }));

/**
 * The tests below expect `hi` as the content of the written file.
 */
const PICTURE = 'data:image/png;base64,aGk=';

// Network paths must be recognised in disguise too. Slash and backslash mix, a URL parser drops
// the tab, and `/tmp/%2e%2e/%6eet/host` resolves to `/net/host`, which counts as network like the
// plain spelling.
test.each([
  ['/tmp/a.png', 'local'],
  ['C:\\a.png', 'local'],
  ['file:///tmp/a.png', 'local'],
  ['\\\\host\\share\\a.png', 'network'],
  ['/\\host/a.png', 'network'],
  ['//host/a.png', 'network'],
  ['file://host/a.png', 'network'],
  ['file:////host/a.png', 'network'],
  ['file:/\t/host/a.png', 'network'],
  ['file:/tmp/%2e%2e/%6eet/host/a.png', 'network'],
  ['/tmp/../net/host/a.png', 'network'],
  ['HTTPS://host/a.png', 'web'],
])('%s is %s', (source, place) => expect(mediaPlace(source)).toBe(place));

// The name is cut to its last part, and `..` leaves nothing, so the fallback is used. A colon and
// the sign that reverses text direction become `_`, dots and blanks at the end go, and a Windows
// device name gets a prefix. The long name keeps its extension: 60 signs of three bytes and `.pdf`
// make 184 bytes.
test.each([
  ['../../.ssh/authorized_keys', 'authorized_keys'],
  ['..', 'file'],
  ['C:\\x\\a:b\u202e.txt. ', 'a_b_.txt'],
  ['nul.txt', '_nul.txt'],
  [`${'报'.repeat(300)}.pdf`, `${'报'.repeat(60)}.pdf`],
])('the bare name of %j', (name, bare) => expect(bareFileName(name, 'file')).toBe(bare));

// The mode counts on Linux alone: 0o755 makes a PDF runnable there, while 0o777 means nothing on
// Windows. `/a/pdf` has no extension and so counts as runnable. In `setup.exe:report.pdf` the
// ending looks harmless, but the colon after the drive names a stream of the program.
test.each<[string, number, NodeJS.Platform, boolean]>([
  ['/a/report.PDF', 0o644, 'linux', false],
  ['/a/report.pdf', 0o755, 'linux', true],
  ['/a/start.desktop', 0o644, 'linux', true],
  ['/a/main.rs', 0o644, 'linux', false],
  ['/a/Dockerfile', 0o644, 'linux', false],
  ['/a/pdf', 0o644, 'linux', true],
  ['C:\\a\\page.jsx', 0o666, 'win32', true],
  ['C:\\a\\report.pdf', 0o777, 'win32', false],
  ['C:\\a\\report.pdf.js', 0o666, 'win32', true],
  ['C:\\a\\setup.exe:report.pdf', 0o666, 'win32', true],
])('whether %s with mode %o may run on %s', (path, mode, platform, runs) =>
  expect(mayRun(path, mode, platform)).toBe(runs),
);

test('a link with the name of a document doesn’t start the program behind it', async () => {
  const system = { openFile: vi.fn(async () => ''), reveal: vi.fn(async () => {}) };
  // The script has no execute bit, so its ending `.sh`, seen after following the link, is what
  // must decide.
  await writeFile(join(folder, 'run.sh'), '');
  await symlink(join(folder, 'run.sh'), join(folder, 'report.pdf'));
  expect(await openWithoutRunning(system, join(folder, 'report.pdf'))).toBe('');
  // Nothing was opened, and the folder was shown once; that still counts as success, hence the
  // empty text above.
  expect([system.openFile.mock.calls.length, system.reveal.mock.calls.length]).toEqual([0, 1]);
});

test('an opened picture lies in a private folder under a harmless name, until quitting', async () => {
  const usual = join(folder, 'media');
  const media = createTemporaryMedia(usual);
  const path = (await media.materializeDataUrlToTemp(PICTURE, '../../run.bat')) ?? '';
  // The ending follows the type in the data URL, not the name asked for: `../../run.bat` loses its
  // folders and becomes `run.png`.
  expect([basename(path), await readFile(path, 'utf8')]).toEqual(['run.png', 'hi']);
  expect((await stat(usual)).mode & 0o777).toBe(0o700);
  // The type decides here as well: HTML is refused although the name ends in `.png`.
  expect(await media.materializeDataUrlToTemp('data:text/html,<script>', 'a.png')).toBeUndefined();
  await media.cleanupTempMediaFiles();
  // The folder itself must be gone, not just its contents.
  expect(await readdir(folder)).toEqual([]);
});

test('a link in the folder’s place is neither written through nor emptied', async () => {
  await mkdir(join(folder, 'theirs'));
  await writeFile(join(folder, 'theirs/keep'), '');
  await symlink(join(folder, 'theirs'), join(folder, 'media'));
  const media = createTemporaryMedia(join(folder, 'media'));
  // The picture is still written, just not through the link: `theirs` holds nothing but `keep`
  // afterwards.
  expect(await media.materializeDataUrlToTemp(PICTURE, 'a')).toBeDefined();
  await media.cleanupTempMediaFiles();
  expect(await readdir(join(folder, 'theirs'))).toEqual(['keep']);
});

test('saving writes only while the data root holds, and tells of a file that is gone', async () => {
  const target = join(folder, 'saved.png');
  const where = async () => target;
  // The order matters: `target` is the source of the next call, which must find no file there, so
  // it also proves that this refused save wrote nothing.
  expect(await saveMedia(PICTURE, 'a', where, () => false)).toBe(false);
  await expect(saveMedia(target, 'a', where, () => true)).rejects.toThrow('media-unavailable');
  expect(await saveMedia(PICTURE, 'a', where, () => true)).toBe(true);
  expect(await readFile(target, 'utf8')).toBe('hi');
});

// The two choices fail on different paths: `open` sends the event itself, while a failed `save`
// rejects and is reported by the menu's `catch`. Exactly one event must come from either.
test.each([
  [0, 'open'],
  [1, 'save'],
] as const)(
  'what was chosen in the menu of a file that is gone, %i, tells the page of its failure',
  async (chosen, wish) => {
    // Keeps the expected error out of the test output.
    vi.spyOn(console, 'error').mockReturnValue();
    const send = vi.fn(() => true);
    const platform = { menus: { popup: async () => chosen }, dialogs: {}, system: {} } as never;
    const media = createMedia({ platform, send, rootUnavailable: () => false, openExternalUrl: vi.fn() });
    await media.showMediaMenu({} as never, join(folder, 'gone.pdf'), 'gone.pdf', { open: 'Open', saveAs: 'Save' });
    expect(send).toHaveBeenCalledExactlyOnceWith('media-failed', wish, 'gone.pdf');
  },
);
