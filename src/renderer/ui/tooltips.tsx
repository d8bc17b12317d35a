import { useEffect, useLayoutEffect, useRef, useState } from 'react';

const WAIT_MS = 450;
/** Whoever goes on from one hint to the next doesn't wait again. */
const PAUSE_MS = 300;
const GAP = 8;

/**
 * The one bubble of the window: it shows the `data-tip` of whatever is pointed at or focused.
 * Mounted once; a control costs nothing but the attribute.
 */
export function Tooltips() {
  const [target, setTarget] = useState<HTMLElement | null>(null);
  const bubble = useRef<HTMLDivElement>(null);

  useEffect(() => {
    let timer: number | undefined;
    let current: HTMLElement | null = null;
    let hiddenAt = Number.NEGATIVE_INFINITY;
    const turnTo = (next: HTMLElement | null) => {
      if (next === current) return;
      current = next;
      clearTimeout(timer);
      if (bubble.current) hiddenAt = performance.now();
      setTarget(null);
      if (!next) return;
      const wait = performance.now() - hiddenAt < PAUSE_MS ? 0 : WAIT_MS;
      timer = window.setTimeout(() => setTarget(next.isConnected && saysMore(next) ? next : null), wait);
    };
    const owner = (event: Event) =>
      event.target instanceof Element ? event.target.closest<HTMLElement>('[data-tip]') : null;
    const pointed = (event: Event) => turnTo(owner(event));
    const focused = (event: Event) => {
      if (event.target instanceof Element && event.target.matches(':focus-visible')) turnTo(owner(event));
    };
    const away = () => turnTo(null);
    const listeners = [
      ['pointerover', pointed],
      ['focusin', focused],
      ['focusout', away],
      ['pointerdown', away],
      ['keydown', away],
      ['scroll', away],
    ] as const;
    for (const [type, listener] of listeners) document.addEventListener(type, listener, true);
    return () => {
      clearTimeout(timer);
      for (const [type, listener] of listeners) document.removeEventListener(type, listener, true);
    };
  }, []);

  useLayoutEffect(() => {
    const element = bubble.current;
    if (!target || !element) return;
    const { width, height } = element.getBoundingClientRect();
    const box = target.getBoundingClientRect();
    const column = target.closest('nav')?.getBoundingClientRect();
    const { x, y } = column ? beside(column, box, width, height) : above(box, width, height);
    element.style.translate = `${Math.round(x)}px ${Math.round(y)}px`;
  }, [target]);

  const text = target?.dataset.tip;
  // The control already has these words as its name, so screen readers skip the bubble.
  return text ? (
    <div ref={bubble} className="bubble" aria-hidden="true">
      {text}
    </div>
  ) : null;
}

/** A name that can be read whole needs no hint with the same words. */
function saysMore(target: HTMLElement): boolean {
  const name = target.matches('.cut') ? target : target.querySelector('.cut');
  return !name || name.textContent !== target.dataset.tip || name.scrollWidth > name.clientWidth;
}

function above(target: DOMRect, width: number, height: number) {
  const x = Math.min(Math.max(GAP, target.left + (target.width - width) / 2), window.innerWidth - width - GAP);
  const room = target.top - height - GAP;
  return { x, y: room < 0 ? target.bottom + GAP : room };
}

/** In a column of rows the hint of one would hide its neighbour, so it stands next to the column. */
function beside(column: DOMRect, target: DOMRect, width: number, height: number) {
  const after = column.right + GAP;
  const x = after + width > window.innerWidth ? column.left - GAP - width : after;
  return { x, y: target.top + (target.height - height) / 2 };
}
