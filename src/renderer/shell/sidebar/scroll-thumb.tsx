/*
 * Draws a thumb over a scrolling element and lets it be dragged. The effect measures the element
 * on scroll and on resize and stores the result as state; a drag only writes scrollTop, and the
 * scroll event this causes moves the thumb. So the position has one source, the element itself.
 */
import { type RefObject, useEffect, useRef, useState } from 'react';

const HIDE_MS = 700;
/**
 * Keeps the thumb large enough to grab in very long lists.
 */
const MIN_HEIGHT = 32;

interface Thumb {
  visible: boolean;
  top: number;
  height: number;
}

/** Where the thumb of a list stands; nothing for a list that fits. */
function thumbOf(box: Pick<HTMLElement, 'scrollTop' | 'scrollHeight' | 'clientHeight'>): Omit<Thumb, 'visible'> | null {
  const { scrollTop, scrollHeight: content, clientHeight: track } = box;
  // One pixel of overflow still counts as fitting, which also keeps the divisor below above zero.
  if (content <= track + 1) return null;
  // A track of 400 over content of 2000 gives 80; over 8000 it would be 20 and is raised to 32.
  const height = Math.max(MIN_HEIGHT, Math.round((track / content) * track));
  // Scrolled by 800 of 1600 with a thumb of 80, it stands at half of the free 320, so at 160.
  return { height, top: Math.round((scrollTop / (content - track)) * Math.max(0, track - height)) };
}

/** A scroll bar that lies over the list and shows while it moves, so that it takes no room from the rows. */
export function ScrollThumb({ of }: { of: RefObject<HTMLElement | null> }) {
  const [thumb, setThumb] = useState<Thumb | null>(null);
  // Where the drag began, or null when there is none. A ref, since changing it needs no redraw.
  const held = useRef<{ y: number; scrollTop: number } | null>(null);

  useEffect(() => {
    const box = of.current;
    if (!box) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const update = (visible: boolean) => {
      const next = thumbOf(box);
      setThumb(next && { ...next, visible });
    };
    const onScroll = () => {
      update(true);
      clearTimeout(timer);
      // Each scroll event restarts the wait, so the thumb fades only after 700 ms of stillness.
      timer = setTimeout(() => update(false), HIDE_MS);
    };
    // The observer also reports once after observing starts, which gives the first measurement
    // without a scroll.
    const sizes = new ResizeObserver(() => update(false));
    sizes.observe(box);
    // The box can keep its size while its content grows, so the children are watched as well.
    for (const child of box.children) sizes.observe(child);
    box.addEventListener('scroll', onScroll, { passive: true });
    return () => {
      clearTimeout(timer);
      sizes.disconnect();
      box.removeEventListener('scroll', onScroll);
    };
  }, [of]);

  if (!thumb) return null;
  return (
    <div
      className="thumb"
      data-visible={thumb.visible || undefined}
      style={{ translate: `0 ${thumb.top}px`, blockSize: thumb.height }}
      onPointerDown={(event) => {
        // Keeps the moves coming to the thumb when the pointer slides off it.
        event.currentTarget.setPointerCapture(event.pointerId);
        held.current = { y: event.clientY, scrollTop: of.current?.scrollTop ?? 0 };
      }}
      onPointerMove={(event) => {
        const box = of.current;
        if (!held.current || !box) return;
        // At least 1, so that a thumb as tall as its track causes no division by zero.
        const free = Math.max(1, box.clientHeight - thumb.height);
        const range = box.scrollHeight - box.clientHeight;
        // Reverses thumbOf, counting from the start of the drag so that rounding doesn't add up.
        // With 320 free and a range of 1600, a move of 32 scrolls by 160.
        box.scrollTop = held.current.scrollTop + ((event.clientY - held.current.y) / free) * range;
      }}
      onPointerUp={() => {
        held.current = null;
      }}
    />
  );
}
