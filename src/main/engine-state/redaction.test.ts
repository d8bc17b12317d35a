/*
 * Checks line by line what redaction keeps and what it replaces, then that its patterns stay fast
 * on long input.
 */
import { expect, test } from 'vitest';
import { redactInstallerText } from './redaction.ts';

/**
 * Twenty characters after the prefix, above the sixteen that the pattern asks for; no other
 * sensitive word stands in that row.
 */
const KEY = `sk-${'a'.repeat(20)}`;

// An error code is appended only if the kept text lacks it. "WinError 5" is reduced to
// "WinError5", which the kept text doesn't contain, so it is added; ENOSPC still stands before its
// path, so it isn't.
test.each([
  ['export GITHUB_TOKEN=abc', '[installer output redacted]'],
  ['Authorization: Bearer abc', '[installer output redacted]'],
  ['db_password: x', '[installer output redacted]'],
  [`got ${KEY}`, '[installer output redacted]'],
  ['EACCES while reading the api-key', '[installer output redacted; code=EACCES]'],
  ['a monkey at the keyboard counts tokens', 'a monkey at the keyboard counts tokens'],
  ["fetching 'https://user:pw@host.example/x?y=1'", "fetching '[url redacted]'"],
  ["Cloning into '/home/ann lee/engine'...", 'Cloning into [local path redacted]'],
  ['see file:///home/ann/x', 'see [local path redacted]'],
  [
    "PermissionError: [WinError 5] 'C:\\Users\\ann'",
    'PermissionError: [WinError 5] [local path redacted]; code=WinError5',
  ],
  ['ENOSPC: /var/lib', 'ENOSPC: [local path redacted]'],
  ['failed at \\\\server\\share', 'failed at [local path redacted]'],
  ['路径：/home/ann', '路径：[local path redacted]'],
  ['\u001b[31m1/2 done\u001b[0m', '1/2 done'],
  ['one\r\ntwo', 'one\ntwo'],
])('%j', (text, shown) => {
  expect(redactInstallerText(text)).toBe(shown);
});

// Both inputs nearly match, which makes a pattern with unbounded backtracking try again from many
// positions.
test('a long hostile line takes no time', () => {
  const start = performance.now();
  redactInstallerText(`${'a_'.repeat(4000)}!`);
  redactInstallerText(`${'a'.repeat(8000)}://`);
  expect(performance.now() - start).toBeLessThan(200);
});
