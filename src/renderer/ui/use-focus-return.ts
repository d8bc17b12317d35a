import { useEffect, useEffectEvent, useRef } from 'react';
import { focusIfLost } from './focus.ts';

/** For controls that are there only while `open`, such as an editor in a row: when they take the focus with them, `to` gets it. */
export function useFocusReturn(open: boolean, to: () => HTMLElement | null | undefined): void {
  const wasOpen = useRef(open);
  const target = useEffectEvent(to);
  useEffect(() => {
    if (wasOpen.current && !open) focusIfLost(target());
    wasOpen.current = open;
  }, [open]);
}
