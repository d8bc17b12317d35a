import { letterOf } from '../../../shared/letter-of.ts';
import type { HeldKeys } from '../../../shared/web-view.ts';
import { holdsCommand } from '../../ui/index.ts';

type Press = HeldKeys & { key: string; code: string; keyCode: number; isComposing: boolean };

/** Copy, cut and paste arrive as events of their own; the rest are the window's commands. */
const WINDOW_KEYS = /^(?:[cxvnwkq,]|insert)$/i;
const INPUT_METHOD = 229;

/** Who gets a key that was pressed on the previewed page. */
export function keyOwner(press: Press): 'page' | 'window' | 'address' | 'reload' {
  const { key, keyCode, isComposing, ctrlKey, metaKey, altKey, shiftKey } = press;
  if (isComposing || keyCode === INPUT_METHOD || key === 'Dead') return 'window';
  const command = holdsCommand({ ctrlKey, metaKey }) && !altKey;
  const letter = (letterOf(press) ?? key).toLowerCase();
  if (key === 'F6' || (command && letter === 'l')) return 'address';
  if (key === 'F5' || (command && letter === 'r')) return 'reload';
  if ((command && WINDOW_KEYS.test(letter)) || (shiftKey && key === 'Insert')) return 'window';
  return 'page';
}

/** What the key types. Ctrl with Alt is how Windows reports AltGr. */
export function keyText({ key, ctrlKey, metaKey, altKey }: Press): string {
  if (metaKey || (ctrlKey && !altKey)) return '';
  if (key === 'Enter') return '\r';
  return [...key].length === 1 ? key : '';
}
