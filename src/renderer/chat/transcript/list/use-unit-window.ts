import { useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { createHeights, type Heights } from './heights.ts';
import { firstInSight } from './keep-place.tsx';
import { firstSpan, MESSAGE_WINDOW_SIZE, nextSpan, type Span } from './span.ts';
import { holdsRow, type TimelineUnit } from './units.ts';
import type { ChatScroll } from './use-chat-scroll.ts';
import { useSearch } from './use-search.ts';

/** A unit, in words that hold while others are put in front of it, or after it was read from the store under a new id. */
interface UnitMark {
  id: string | undefined;
  fromEnd: number;
}

/** What a transcript showed when its page was left. */
export interface ChatScrollPosition extends UnitMark {
  /** Pixels of that unit that were above the upper edge. */
  above: number;
  atBottom: boolean;
}

interface UnitWindow extends UnitMark {
  size: number;
  /** New units join it at once. */
  follows: boolean;
}

type Units = readonly TimelineUnit[];

const JUMP_OFFSET_PX = 8;

const markOf = (units: Units, index: number): UnitMark => ({ id: units[index]?.id, fromEnd: units.length - index });

function indexOf(units: Units, { id, fromEnd }: UnitMark): number {
  const found = units.findLastIndex((unit) => unit.id === id);
  return found === -1 ? Math.max(0, units.length - fromEnd) : found;
}

function windowOf(units: Units, { start, end }: Span, following: boolean): UnitWindow {
  return { ...markOf(units, start), size: end - start, follows: following && end === units.length };
}

function spanOf(units: Units, window: UnitWindow): Span {
  const start = indexOf(units, window);
  if (window.follows) return { start: Math.max(start, units.length - MESSAGE_WINDOW_SIZE), end: units.length };
  return { start, end: Math.min(units.length, start + window.size) };
}

/** Which units are drawn, and how high the spacers are that stand for the others. `box` is to hold the drawn ones. */
export function useUnitWindow(
  units: Units,
  scroll: ChatScroll,
  restore: ChatScrollPosition | undefined,
  onLeave: (position: ChatScrollPosition) => void,
) {
  const box = useRef<HTMLDivElement>(null);
  const [heights] = useState(createHeights);
  const [restored] = useState(restore?.atBottom === false ? restore : undefined);
  const [window, setWindow] = useState(() =>
    windowOf(units, firstSpan(units.length, restored && indexOf(units, restored)), !restored),
  );
  const { start, end } = spanOf(units, window);
  const count = units.length;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a streamed word changes no unit outside of the window.
  const [above, below] = useMemo(
    () => [heights.sum(units, 0, start), heights.sum(units, end, count)],
    [start, end, count],
  );

  const [searched, setSearched] = useState(false);
  const move = useEffectEvent(() => {
    const scroller = scroll.container.current;
    scroll.settle();
    if (searched || !scroller?.clientHeight || !box.current || count === 0) return;
    const now = { start, end };
    const sight = unitsInSight(scroller, box.current, units, now, heights);
    const following = scroll.isFollowing();
    const next = following && end < count ? firstSpan(count) : nextSpan(now, sight, count);
    if (next.start === start && next.end === end && following === window.follows) return;
    flushSync(() => setWindow(windowOf(units, next, following))); // In this very frame, which would be blank otherwise.
  });

  // One look a frame at most: after each scroll, and after each step, which may call for the next one.
  const frame = useRef(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above.
  useEffect(() => {
    const scroller = scroll.container.current;
    const soon = () => {
      frame.current ||= requestAnimationFrame(() => {
        frame.current = 0;
        move();
      });
    };
    soon();
    scroller?.addEventListener('scroll', soon, { passive: true });
    return () => scroller?.removeEventListener('scroll', soon);
  }, [scroll, start, end, count]);

  /** Scrolls so that `offset` pixels of a drawn unit are above the upper edge. */
  function show(id: string | undefined, offset: number): HTMLElement | undefined {
    const node = [...(box.current?.children ?? [])].find((it) => it.getAttribute('data-unit') === id);
    const scroller = node?.closest('.transcript'); // At the first drawing `scroll` doesn't have it yet.
    if (!(node instanceof HTMLElement) || !scroller) return undefined;
    scroller.scrollTop += node.getBoundingClientRect().top - scroller.getBoundingClientRect().top + offset;
    return node;
  }

  const arrive = useEffectEvent(() => restored && show(units[indexOf(units, restored)]?.id, restored.above));
  const leave = useEffectEvent(() => {
    const scroller = box.current?.closest('.transcript');
    const node = scroller && box.current && firstInSight(scroller, box.current);
    if (!node) return;
    const index = units.findLastIndex((unit) => unit.id === node.getAttribute('data-unit'));
    const hidden = scroller.getBoundingClientRect().top - node.getBoundingClientRect().top;
    onLeave({ ...markOf(units, index), above: hidden, atBottom: scroll.isFollowing() });
  });
  useLayoutEffect(() => {
    arrive();
    return () => leave();
  }, []);

  function jumpTo(rowId: string): void {
    const index = units.findIndex((unit) => holdsRow(unit, rowId));
    if (index === -1) return;
    scroll.stopFollowing();
    if (index < start || index >= end) flushSync(() => setWindow(windowOf(units, firstSpan(count, index), false)));
    const node = show(units[index]?.id, -JUMP_OFFSET_PX);
    node?.querySelector<HTMLElement>('button[aria-expanded]')?.focus({ preventScroll: true });
  }

  const search = useEffectEvent(() => {
    const scroller = scroll.container.current;
    if (end - start === count || !scroller || scroller.closest('[inert]')) return;
    scroll.stopFollowing(); // It would take the reader away from what is found.
    flushSync(() => setSearched(true));
  });
  const endSearch = useEffectEvent(() => {
    const scroller = scroll.container.current;
    if (!searched || !scroller) return;
    const { top } = scroller.getBoundingClientRect();
    const node = [...scroller.querySelectorAll('[data-unit]')].find((it) => it.getBoundingClientRect().bottom > top);
    const id = node?.getAttribute('data-unit') ?? undefined;
    const hidden = top - (node?.getBoundingClientRect().top ?? top);
    const isAtEnd = scroller.scrollHeight - scroller.scrollTop - scroller.clientHeight < 2;
    const span = firstSpan(count, isAtEnd ? count : indexOf(units, { id, fromEnd: 0 }));
    flushSync(() => {
      setWindow(windowOf(units, span, isAtEnd));
      setSearched(false);
    });
    if (isAtEnd) scroll.followLatest();
    else show(id, hidden);
  });
  useSearch(search, endSearch);

  return { box, start, end, above, below, searched, jumpTo };
}

/** Measures the drawn units, and says which units the scroller shows, be they drawn or not. */
function unitsInSight(scroller: Element, box: Element, units: Units, drawn: Span, heights: Heights): Span {
  for (const node of box.children)
    heights.record(node.getAttribute('data-unit') ?? '', node.getBoundingClientRect().height);
  const { top, bottom } = scroller.getBoundingClientRect();
  const origin = box.getBoundingClientRect().top;
  const at = (edge: number) => heights.indexAtOffset(units, drawn.start, edge - origin);
  return { start: at(top), end: at(bottom) + 1 };
}
