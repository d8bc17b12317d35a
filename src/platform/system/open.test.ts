/*
 * Checks the exact argument for explorer.exe: slashes become backslashes, inner quotation marks
 * go, and one pair surrounds the whole path, after the option if there is one.
 */
import { expect, test } from 'vitest';
import { fileCommand, revealCommand } from './open.ts';

test.each([
  ['C:\\My files\\a, b.txt', '"C:\\My files\\a, b.txt"'],
  ['C:/张三/报告.pdf', '"C:\\张三\\报告.pdf"'],
  ['C:\\a" "C:\\b.exe', '"C:\\a C:\\b.exe"'],
])('Windows’ file manager is given %s as one path', (path, quoted) => {
  const verbatim = { program: 'explorer.exe', windowsVerbatimArguments: true };
  expect(fileCommand(path, 'win32')).toEqual({ ...verbatim, args: [quoted] });
  expect(revealCommand(path, 'win32')).toEqual({ ...verbatim, args: [`/select,${quoted}`] });
});
