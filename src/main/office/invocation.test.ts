/*
 * Checks how tools are found and started on Windows. File lookups and the platform are passed in,
 * so the cases run on any system.
 */
import { spawnSync } from 'node:child_process';
import { expect, test } from 'vitest';
import { createNpmCommandInvocation, findOnWindowsPath, lastingScript } from './invocation.ts';

test.each([
  [['C:\\n\\git', 'C:\\n\\git.cmd'], { command: 'C:\\n\\git.cmd', windowsScript: true }],
  [['C:\\n\\git.cmd', 'D:\\张 三\\git.exe'], { command: 'D:\\张 三\\git.exe', windowsScript: false }],
  [['here\\git.exe'], undefined],
])('of %j Windows starts %j', (files, picked) => {
  // The empty entry and the relative `here` must be dropped, and the quotes around the last folder
  // removed.
  const found = findOnWindowsPath('git', 'C:\\n;;here;"D:\\张 三"', (file) => files.includes(String(file)));
  expect(found).toEqual(picked);
});

// From `C:\n\a\b\c`, `../../../node.exe` leads to `C:\n\node.exe`.
test("npm's module is run by Node where it lies beside the script, else the script by the interpreter", () => {
  const npm = { command: 'C:\\n\\a\\b\\c\\npm.cmd', windowsScript: true };
  const there = ['C:\\n\\node.exe', 'C:\\n\\a\\b\\c\\npm-cli.js'];
  expect(createNpmCommandInvocation(npm, ['install'], 'win32', (file) => there.includes(file))).toEqual({
    command: there[0],
    args: [there[1], 'install'],
  });
  // With `/s` the interpreter strips the outermost quotes, so the whole line wears a second pair.
  expect(createNpmCommandInvocation(npm, ['a"b'], 'win32', () => false)).toMatchObject({
    args: ['/d', '/s', '/c', `""${npm.command}" "a\\"b""`],
    windowsVerbatimArguments: true,
  });
});

test('a script that Windows runs at second hand gets its words, and tells how it ended', () => {
  const script = ['-p', 'process.exitCode = 3; process.argv.slice(1).join()', 'a b', '--dev'];
  // The `--` keeps the outer Node from reading the script's `-p` as its own option.
  const { status, stdout } = spawnSync(process.execPath, lastingScript(script, 'win32'), { encoding: 'utf8' });
  expect([status, stdout]).toEqual([3, 'a b,--dev\n']);
});
