import { useEffect, useEffectEvent } from 'react';
import { letterOf } from '../../../shared/letter-of.ts';
import { holdsCommand, isCovered, isWalking } from '../../ui/index.ts';
import { all, onWindowEvent } from '../../window-events.ts';

/** What makes something of a letter itself: a text, or a list that finds its rows by their first letters. */
const READS_LETTERS =
  'input, textarea, select, audio, video, [contenteditable], [role="menu"], [role="listbox"], [role="dialog"]';

/** What is being written in a chat. */
const IN_CHAT = '[role="tabpanel"] textarea';

/**
 * Whoever writes in a chat and presses a button goes on writing: the press doesn't take the focus away. Where it is
 * elsewhere all the same, a letter that nothing else reads begins the message; of an input method's word that would be
 * the bare first letter. A blank works a button only for those who came to it by keys.
 */
export function useStrayKeys(shown: boolean, take: (letter: string) => void): void {
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    const { key, target, defaultPrevented, isComposing, altKey, ctrlKey, metaKey } = event;
    if (!shown || defaultPrevented || isComposing || isCovered()) return;
    if (!(target instanceof Element) || target.closest(READS_LETTERS)) return;
    const pastes = letterOf(event) === 'V' && holdsCommand(event) && !altKey;
    const plain = event.getModifierState('AltGraph') || !(altKey || ctrlKey || metaKey);
    const isFree = target === document.body || (!isWalking() && target.closest('button') !== null);
    const types = key === ' ' ? isFree : key.length === 1;
    if (pastes || (types && plain)) take(pastes ? '' : key);
  });
  const onPress = useEffectEvent((event: MouseEvent) => {
    // A row of a tree or a list is walked from by keys.
    const isButton = event.target instanceof Element && event.target.closest('button:not([role])') !== null;
    if (shown && isButton && document.activeElement?.matches(IN_CHAT)) event.preventDefault();
  });
  useEffect(
    () =>
      all(
        onWindowEvent('keydown', (event) => onKey(event)),
        onWindowEvent('mousedown', (event) => onPress(event)),
      ),
    [],
  );
}
