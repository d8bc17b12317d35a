import { useEffect, useEffectEvent, useRef } from 'react';
import { moveFocus } from './focus.ts';

/**
 * Gives the focus to `to` when what had it has gone: with the view before this one, or, where `open` is given, with the
 * controls that are there only while it is true, such as an editor in a row.
 */
export function useLostFocus(to: () => HTMLElement | null | undefined, open?: boolean): void {
  const wasOpen = useRef(open ?? true);
  const target = useEffectEvent(to);
  useEffect(() => {
    // A dialog holds the focus itself until somebody in it takes it.
    if (wasOpen.current && !open && document.activeElement?.matches('body, [role="dialog"]')) moveFocus(target());
    wasOpen.current = open ?? false;
  }, [open]);
}
