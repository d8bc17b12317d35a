/*
 * Checks that only a matching pair of outer quotes is removed, while unclosed and inner quotes
 * stay.
 */
import { expect, test } from 'vitest';
import { EMPTY_ADD_FORM, inputOf } from './add-form.ts';

test('variables may be pasted with the quotes that a shell takes off', () => {
  const envText = `A="x = y"\nB = 'z'\nC="open\nD=it's "so"\nE=""`;
  expect(inputOf({ ...EMPTY_ADD_FORM, type: 'stdio', envText })).toMatchObject({
    env: { A: 'x = y', B: 'z', C: '"open', D: `it's "so"`, E: '' },
  });
});
