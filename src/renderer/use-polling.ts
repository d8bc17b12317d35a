import { useEffect, useEffectEvent } from 'react';
import { whileBusy } from '../shared/while-busy.ts';
import { onWindowEvent } from './window-events.ts';

/**
 * Calls `refresh` at once and then `pauseMs` after each end of it, while `active` and the window can be seen.
 * `refresh` tells of its own failures; one that rejects is called again like any other.
 */
export function usePolling(refresh: () => Promise<unknown>, pauseMs: number, active = true): void {
  const latest = useEffectEvent(refresh);
  useEffect(() => {
    if (!active) return;
    let timer: ReturnType<typeof setTimeout>;
    let busy = false;
    let ended = false;
    const mark = (now: boolean) => {
      busy = now;
    };
    async function round() {
      clearTimeout(timer);
      if (busy || ended || document.hidden) return;
      await whileBusy(mark, latest).catch((error) => console.warn('[polling] a refresh failed:', error));
      timer = setTimeout(round, pauseMs);
    }
    void round();
    const off = onWindowEvent('visibilitychange', round);
    return () => {
      ended = true;
      clearTimeout(timer);
      off();
    };
  }, [pauseMs, active]);
}
