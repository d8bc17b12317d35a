import { useLayoutEffect, useState } from 'react';

/** Nearer to the end than this counts as being there. */
const BOTTOM_PX = 60;

/** How long what was unfolded takes to grow. */
const UNFOLDING_MS = 150;

const belowSight = ({ scrollHeight, scrollTop, clientHeight }: Element) => scrollHeight - scrollTop - clientHeight;
const isAtBottom = (scroller: Element) => belowSight(scroller) < BOTTOM_PX;

export type ChatScroll = ReturnType<typeof createChatScroll>;

/**
 * Keeps the newest row in sight until the user scrolls away from it, and again once they come back or ask for it.
 * `content` holds the rows and grows inside of the scrolling `container`.
 */
export function useChatScroll(followsAtFirst: boolean): ChatScroll {
  const [scroll] = useState(() => createChatScroll(followsAtFirst));
  useLayoutEffect(scroll.watch, []);
  return scroll;
}

function createChatScroll(followsAtFirst: boolean) {
  const container: { current: HTMLElement | null } = { current: null };
  const content: { current: HTMLDivElement | null } = { current: null };
  let following = followsAtFirst;
  let last = 0;
  let width = 0;
  let hasMoved = false;
  let unfoldedAt = -Infinity;

  /**
   * To be called when the rows have moved by themselves. Nothing is read or scrolled yet: that would lay the page out
   * after each change, and the next frame does it anyway.
   */
  function moved(): void {
    hasMoved = true;
  }

  function settle(): void {
    if (hasMoved) follow();
  }

  function follow(): void {
    const scroller = container.current;
    if (!scroller) return;
    hasMoved = false;
    // What the user unfolds opens downwards, under the pointer.
    if (performance.now() - unfoldedAt < UNFOLDING_MS) following = belowSight(scroller) <= 2;
    // A chat without rows is read from its top.
    if (following && !scroller.matches('.blank')) scroller.scrollTop = scroller.scrollHeight;
    last = scroller.scrollTop;
    width = scroller.clientWidth;
  }

  function watch(): (() => void) | undefined {
    const [scroller, grown] = [container.current, content.current];
    if (!scroller || !grown) return undefined;
    // Runs after layout and before paint, so a streamed line never shows below the edge first.
    const sizes = new ResizeObserver(follow);
    sizes.observe(grown);
    sizes.observe(scroller);
    const onScroll = () => {
      // Another zoom or window moves the text by itself, too; `follow` comes next.
      if (hasMoved || scroller.clientWidth !== width) return;
      // Text may have come since the last frame, so being away from the end says nothing. Only a way up does,
      // unless the text became shorter and its very end came up by itself. Sizes are whole pixels, offsets aren't.
      if (scroller.scrollTop < last && belowSight(scroller) > 2) following = false;
      else if (isAtBottom(scroller)) following = true;
      last = scroller.scrollTop;
    };
    const onScrollEnd = () => {
      if (isAtBottom(scroller)) following = true;
    };
    const onClick = ({ target }: MouseEvent) => {
      if ((target as Element).closest('summary, [aria-expanded="false"]:not([aria-haspopup])'))
        unfoldedAt = performance.now();
    };
    grown.addEventListener('click', onClick, true);
    scroller.addEventListener('scroll', onScroll, { passive: true });
    scroller.addEventListener('scrollend', onScrollEnd);
    return () => {
      sizes.disconnect();
      grown.removeEventListener('click', onClick, true);
      scroller.removeEventListener('scroll', onScroll);
      scroller.removeEventListener('scrollend', onScrollEnd);
    };
  }

  return {
    container,
    content,
    watch,
    moved,
    settle,
    isFollowing: () => following,
    stopFollowing(): void {
      following = false;
    },
    followLatest(): void {
      following = true;
      follow();
    },
  };
}
