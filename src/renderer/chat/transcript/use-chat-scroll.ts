import { useCallback, useLayoutEffect, useRef } from 'react';

/** What a transcript showed when its page was left. */
export interface ChatScrollPosition {
  /** Which turn stood at the upper edge, and how many pixels of it were above. */
  turn: number;
  above: number;
  atBottom: boolean;
}

/** Nearer to the end than this counts as being there. */
const BOTTOM_PX = 60;

const belowSight = ({ scrollHeight, scrollTop, clientHeight }: Element) => scrollHeight - scrollTop - clientHeight;
const isAtBottom = (scroller: Element) => belowSight(scroller) < BOTTOM_PX;

/**
 * Keeps the newest row in sight until the user scrolls away from it, and again once they come back or ask for it.
 * `content` holds the turns and grows inside of the scrolling `container`.
 */
export function useChatScroll({
  restorePosition,
  onLeave,
}: {
  restorePosition?: ChatScrollPosition;
  onLeave: (position: ChatScrollPosition) => void;
}) {
  const container = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const following = useRef(restorePosition?.atBottom ?? true);
  const first = useRef(restorePosition);

  useLayoutEffect(() => {
    const [scroller, grown] = [container.current, content.current];
    if (!scroller || !grown) return;
    if (first.current && !first.current.atBottom) showAgain(scroller, grown, first.current);
    let last = scroller.scrollTop;
    let width = scroller.clientWidth;
    const follow = () => {
      if (following.current) scroller.scrollTop = scroller.scrollHeight;
      last = scroller.scrollTop;
      width = scroller.clientWidth;
    };
    // Runs after layout and before paint, so a streamed line never shows below the edge first.
    const sizes = new ResizeObserver(follow);
    sizes.observe(grown);
    sizes.observe(scroller);
    const onScroll = () => {
      if (scroller.clientWidth !== width) return; // Another zoom or window moves the text by itself; `follow` comes next.
      // Text may have come since the last frame, so being away from the end says nothing. Only a way up does,
      // unless the text became shorter and its very end came up by itself. Sizes are whole pixels, offsets aren't.
      if (scroller.scrollTop < last && belowSight(scroller) > 2) following.current = false;
      else if (isAtBottom(scroller)) following.current = true;
      last = scroller.scrollTop;
    };
    const onScrollEnd = () => {
      if (isAtBottom(scroller)) following.current = true;
    };
    scroller.addEventListener('scroll', onScroll, { passive: true });
    scroller.addEventListener('scrollend', onScrollEnd);
    return () => {
      sizes.disconnect();
      scroller.removeEventListener('scroll', onScroll);
      scroller.removeEventListener('scrollend', onScrollEnd);
      first.current = positionOf(scroller, grown);
      onLeave(first.current);
    };
  }, [onLeave]);

  const followLatest = useCallback(() => {
    following.current = true;
    container.current?.scrollTo({ top: container.current.scrollHeight });
  }, []);

  return { container, content, followLatest };
}

const turnsOf = (content: Element) => content.querySelectorAll('.exchange');

function positionOf(scroller: Element, content: Element): ChatScrollPosition {
  const edge = scroller.getBoundingClientRect().top;
  const turns = [...turnsOf(content)];
  const turn = turns.findIndex((one) => one.getBoundingClientRect().bottom > edge);
  const above = edge - (turns[turn]?.getBoundingClientRect().top ?? edge);
  return { turn, above, atBottom: isAtBottom(scroller) };
}

function showAgain(scroller: Element, content: Element, { turn, above }: ChatScrollPosition): void {
  const top = turnsOf(content)[turn]?.getBoundingClientRect().top;
  if (top !== undefined) scroller.scrollTop += top - scroller.getBoundingClientRect().top + above;
}
