import { useEffect, useEffectEvent } from 'react';
import { onWindowEvent } from './window-events.ts';

/**
 * Calls `refresh` at once and then `pauseMs` after each end of it, while `active` and the window can be seen.
 * `refresh` deals with its own failures.
 */
export function usePolling(refresh: () => Promise<unknown>, pauseMs: number, active = true): void {
  const latest = useEffectEvent(refresh);
  useEffect(() => {
    if (!active) return;
    let timer: ReturnType<typeof setTimeout>;
    let busy = false;
    let ended = false;
    async function round() {
      clearTimeout(timer);
      if (busy || ended || document.hidden) return;
      busy = true;
      await latest();
      busy = false;
      timer = setTimeout(round, pauseMs);
    }
    round();
    const off = onWindowEvent('visibilitychange', round);
    return () => {
      ended = true;
      clearTimeout(timer);
      off();
    };
  }, [pauseMs, active]);
}
