import { useEffect, useEffectEvent } from 'react';
import { holdsCommand, isCovered, isWalking } from '../../ui/index.ts';
import { onWindowEvent } from '../../window-events.ts';

/** What makes something of a letter itself: a text, or a list that finds its rows by their first letters. */
const READS_LETTERS =
  'input, textarea, select, audio, video, [contenteditable], [role="menu"], [role="listbox"], [role="dialog"]';

/**
 * With a chat in front, a letter that nothing else reads begins the message: a press on a chat's pin or a button beside
 * has taken the focus there, and whoever types on means the field. A blank works a button only for those who came by keys.
 */
export function useStrayKeys(shown: boolean, focusInput: () => void): void {
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    const { key, target, defaultPrevented, isComposing, altKey, ctrlKey, metaKey } = event;
    if (!shown || defaultPrevented || isComposing || isCovered()) return;
    if (!(target instanceof Element) || target.closest(READS_LETTERS)) return;
    const pastes = key.toLowerCase() === 'v' && holdsCommand(event) && !altKey;
    const plain = event.getModifierState('AltGraph') || !(altKey || ctrlKey || metaKey);
    const types = key === ' ' ? !isWalking() && target.closest('button') !== null : key.length === 1;
    if (pastes || (types && plain)) focusInput();
  });
  useEffect(() => onWindowEvent('keydown', (event) => onKey(event)), []);
}
