import { type RefObject, useLayoutEffect, useState } from 'react';
import { tabLimit } from './fit.ts';

/** Room for the button that leads to the other tabs, with a mark and three digits. */
const OVERFLOW_PX = 96;
const GAP_PX = 2;

/** How many tabs fit into the strip, by their real widths: those that don't are laid out unseen. */
export function useTabLimit(strip: RefObject<HTMLElement | null>, runIds: string, active: number): number {
  const [limit, setLimit] = useState(5);
  // biome-ignore lint/correctness/useExhaustiveDependencies: other runs are other elements.
  useLayoutEffect(() => {
    const bar = strip.current;
    if (!bar) return;
    const tabs = [...bar.querySelectorAll<HTMLElement>('.tab')];
    const measure = () => {
      if (bar.clientWidth === 0) return;
      const { paddingLeft, paddingRight } = getComputedStyle(bar);
      const taken = Number.parseFloat(paddingLeft) + Number.parseFloat(paddingRight) + 2 * GAP_PX;
      const available = bar.clientWidth - taken - (bar.querySelector<HTMLElement>('.new-tab')?.offsetWidth ?? 0);
      const widths = tabs.map((tab) => Math.ceil(tab.getBoundingClientRect().width) + GAP_PX);
      setLimit(tabLimit(widths, active, available, OVERFLOW_PX));
    };
    measure();
    const sizes = new ResizeObserver(measure);
    for (const element of [bar, ...tabs]) sizes.observe(element);
    return () => sizes.disconnect();
  }, [strip, runIds, active]);
  return limit;
}
