/*
 * Checks the folder listing, the watching and the opening of project files. Listing and watching
 * run on a fresh temporary folder for each test, with real links and file events. Opening goes
 * through the handlers with a fake system that records its calls, and the Windows terminal
 * commands are only built, never started.
 */
import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createProjectFileHandlers } from './handlers.ts';
import { readDirectory } from './read-directory.ts';
import { terminalCommands } from './terminal.ts';
import { isVisibleChild, watchProjectDirectories } from './watch.ts';

let root: string;
beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'quorvel-project-'));
});
afterEach(() => rm(root, { recursive: true }));

// The root itself is no child, being watched anyway. `..dots` is an ordinary name that merely
// begins like the parent folder, whereas `/p/../q` really leads outside.
test.each([
  ['/p/src', true],
  ['/p/..dots', true],
  ['/p', false],
  ['/p/../q', false],
  ['/p/a/node_modules/b', false],
  ['src', false],
])('%s is watched in /p: %s', (folder, watched) => expect(isVisibleChild('/p', folder)).toBe(watched));

test('folders come first, a link to one among them', async () => {
  await mkdir(join(root, 'z'));
  await symlink(join(root, 'z'), join(root, 'y'));
  // This link has no target, so it must be listed as a file instead of making the whole listing
  // fail. It comes after `a` below, so capitals don't sort first.
  await symlink(join(root, 'nowhere'), join(root, 'B'));
  await writeFile(join(root, 'a'), '');
  expect((await readDirectory(root))?.map(({ name, isDirectory }) => name + (isDirectory ? '/' : ''))).toEqual([
    'y/',
    'z/',
    'a',
    'B',
  ]);
  expect(await readDirectory(join(root, 'a'))).toBeNull();
});

test('an open folder is watched beside one that is gone; a missing root is not', async () => {
  await mkdir(join(root, 'src'));
  const onChange = vi.fn();
  const watch = watchProjectDirectories(root, [join(root, 'gone'), join(root, 'src')], onChange);
  await writeFile(join(root, 'src', 'a'), '');
  // File events arrive some time after the write, so the test has to poll for the call.
  await expect.poll(() => onChange).toHaveBeenCalled();
  watch?.close();
  expect(watchProjectDirectories(join(root, 'gone'), [], onChange)).toBeNull();
});

test('a script is shown and not run; a far path opens nothing here', async () => {
  const system = { openFile: vi.fn(async () => ''), reveal: vi.fn(async () => {}) };
  const { local, everywhere: far } = createProjectFileHandlers(system) as Record<
    string,
    Record<string, (path: string) => unknown>
  >;
  const script = join(root, 'run.bat');
  await writeFile(script, 'x');
  for (const channel of ['open-file-in-editor', 'show-file-in-folder', 'open-terminal'])
    expect(await far?.[channel]?.(script)).toBe(false);
  for (const channel of ['read-file', 'read-image-file']) expect(await far?.[channel]?.(script)).toBeNull();
  expect(await local?.['open-file-in-editor']?.(script)).toBe(true);
  expect(system.openFile).not.toHaveBeenCalled();
  // Exactly one call covers both halves: the far handlers above revealed nothing, and the local
  // one showed the script in its folder instead of opening it.
  expect(system.reveal).toHaveBeenCalledExactlyOnceWith(script);
});

test('on Windows the folder is in no command line, and no program is looked for in it', () => {
  const commands = terminalCommands('C:\\a & calc', 'win32', { LOCALAPPDATA: 'C:\\Local' });
  // Turning the nested list into one string searches the programs and their arguments at once. The
  // `&` in the folder's name would start a second command if an interpreter ever read it.
  expect(String(commands)).not.toContain('calc');
  for (const [program] of commands) expect(program).toMatch(/^C:\\/);
});
