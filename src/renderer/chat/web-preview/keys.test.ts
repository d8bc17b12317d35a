/*
 * Checks that a letter held with Ctrl finds its owner by the key's place, so `ц` on `KeyW` counts
 * as `w`.
 */
import { expect, test } from 'vitest';
import { keyOwner } from './keys.ts';

const held = { ctrlKey: true, metaKey: false, altKey: false, shiftKey: false, isComposing: false };

test.each([
  ['w', 'KeyW', 87, 'window'],
  ['ц', 'KeyW', 87, 'window'],
  ["'", 'KeyW', 87, 'window'], // in Hebrew
  ['ר', 'KeyR', 82, 'reload'],
  ['a', 'KeyA', 65, 'page'],
])('Ctrl with %s at %s has its owner', (key, code, keyCode, owner) => {
  expect(keyOwner({ ...held, key, code, keyCode })).toBe(owner);
});
