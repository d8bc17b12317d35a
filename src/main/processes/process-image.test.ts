/*
 * Hands pidIsAliveAs its own name lookup, so no case needs Windows; a name that can't be told
 * passes.
 */
import { expect, test } from 'vitest';
import { pidIsAliveAs } from './process-image.ts';

test.each([
  ['Python3.exe', true],
  ['notepad.exe', false],
  [undefined, true],
])('a living process that runs %s', (name, expected) => {
  expect(pidIsAliveAs(process.pid, ['python', 'pythonw'], () => name)).toBe(expected);
});

test('a number that no process has', () => {
  expect(pidIsAliveAs(2 ** 30, [], () => undefined)).toBe(false);
});
