import { useCallback, useLayoutEffect, useRef } from 'react';

/** Where a transcript was scrolled to. */
export interface ChatScrollPosition {
  top: number;
  atBottom: boolean;
}

/** Nearer to the end than this counts as being there. */
const BOTTOM_PX = 60;

const isAtBottom = ({ scrollHeight, scrollTop, clientHeight }: Element) =>
  scrollHeight - scrollTop - clientHeight < BOTTOM_PX;

/**
 * Keeps the newest row in sight until the user scrolls away from it, and again once they come back.
 * `content` is what grows inside of the scrolling `container`.
 */
export function useChatScroll({
  restorePosition,
  onPositionChange,
}: {
  restorePosition?: ChatScrollPosition;
  onPositionChange: (position: ChatScrollPosition) => void;
}) {
  const container = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const following = useRef(restorePosition?.atBottom ?? true);
  const first = useRef(restorePosition);

  useLayoutEffect(() => {
    const [scroller, grown] = [container.current, content.current];
    if (!scroller || !grown) return;
    if (first.current && !first.current.atBottom) scroller.scrollTop = first.current.top;
    const follow = () => {
      if (following.current) scroller.scrollTop = scroller.scrollHeight;
    };
    // Runs after layout and before paint, so a streamed line never shows below the edge first.
    const sizes = new ResizeObserver(follow);
    sizes.observe(grown);
    sizes.observe(scroller);
    const onScroll = () => {
      following.current = isAtBottom(scroller);
      onPositionChange({ top: scroller.scrollTop, atBottom: following.current });
    };
    scroller.addEventListener('scroll', onScroll, { passive: true });
    return () => {
      sizes.disconnect();
      scroller.removeEventListener('scroll', onScroll);
    };
  }, [onPositionChange]);

  const followLatestOnSend = useCallback(() => {
    following.current = true;
    container.current?.scrollTo({ top: container.current.scrollHeight });
  }, []);

  return { container, content, followLatestOnSend };
}
