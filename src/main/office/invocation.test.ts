import { spawnSync } from 'node:child_process';
import { expect, test } from 'vitest';
import { createNpmCommandInvocation, lastingScript, pickWindowsCommandCandidate } from './invocation.ts';

test.each([
  [['C:\\n\\npm', 'C:\\n\\npm.cmd'], { command: 'C:\\n\\npm.cmd', windowsScript: true }],
  [['C:\\n\\git.cmd', ' C:\\n\\git.EXE '], { command: 'C:\\n\\git.EXE', windowsScript: false }],
  [[' ', ''], undefined],
])('of %j Windows starts %j', (lines, picked) => {
  expect(pickWindowsCommandCandidate(lines)).toEqual(picked);
});

test("npm's module is run by Node where it lies beside the script, else the script by the interpreter", () => {
  const npm = { command: 'C:\\n\\a\\b\\c\\npm.cmd', windowsScript: true };
  const there = ['C:\\n\\node.exe', 'C:\\n\\a\\b\\c\\npm-cli.js'];
  expect(createNpmCommandInvocation(npm, ['install'], 'win32', (file) => there.includes(file))).toEqual({
    command: there[0],
    args: [there[1], 'install'],
  });
  expect(createNpmCommandInvocation(npm, ['a"b'], 'win32', () => false)).toMatchObject({
    args: ['/d', '/s', '/c', `""${npm.command}" "a\\"b""`],
    windowsVerbatimArguments: true,
  });
});

test('a script that Windows runs at second hand gets its words, and tells how it ended', () => {
  const script = ['-p', 'process.exitCode = 3; process.argv.slice(1).join()', 'a b', '--dev'];
  const { status, stdout } = spawnSync(process.execPath, lastingScript(script, 'win32'), { encoding: 'utf8' });
  expect([status, stdout]).toEqual([3, 'a b,--dev\n']);
});
