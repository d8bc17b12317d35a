import { type RefObject, useEffect } from 'react';
import { moveFocus } from '../../ui/index.ts';

/** Brings whoever has chosen a page to its heading: it is read out, and the Tab key goes on from there. */
export function useHeadingFocus(stage: RefObject<HTMLElement | null>, page: string): void {
  useEffect(() => {
    // A chat takes the focus into its own field.
    if (page === 'chat' || !stage.current) return;
    const arrival = new MutationObserver(settle);
    function settle() {
      const heading = stage.current?.querySelector<HTMLElement>(':scope > .scroll:not([hidden]) h1');
      if (!heading) return;
      arrival.disconnect();
      heading.tabIndex = -1;
      moveFocus(heading, { preventScroll: true });
    }
    arrival.observe(stage.current, { childList: true, subtree: true });
    settle();
    return () => arrival.disconnect();
  }, [stage, page]);
}
