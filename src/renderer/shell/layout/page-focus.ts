import { type RefObject, useContext, useEffect, useEffectEvent, useRef } from 'react';
import { AppModalBlockedContext, moveFocus } from '../../ui/index.ts';

/**
 * Brings whoever has chosen a page to its heading: it is read out, and the Tab key goes on from there. When the sign-in
 * gate has opened, they come to the page behind it.
 */
export function usePageFocus(stage: RefObject<HTMLElement | null>, page: string, continueChat: () => void): void {
  const covered = useContext(AppModalBlockedContext);
  const wasCovered = useRef(covered);
  const goOn = useEffectEvent(continueChat);
  useEffect(() => {
    const uncovered = wasCovered.current && !covered;
    wasCovered.current = covered;
    if (covered || !stage.current) return;
    // A chat takes the focus into its own field when it is chosen.
    if (page === 'chat') return uncovered ? goOn() : undefined;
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
  }, [stage, page, covered]);
}
