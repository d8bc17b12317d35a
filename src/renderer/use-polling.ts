import { useEffect, useEffectEvent } from 'react';
import { whileBusy } from '../shared/while-busy.ts';
import { all, type Off, onWindowEvent } from './window-events.ts';

/**
 * Calls `refresh` at once and then `pauseMs` after each end of it, while `active` and the window can be seen.
 * `refresh` tells of its own failures; one that rejects is called again like any other. It hears whether this only now came
 * in front, and may answer another pause; `hearing` tells of news that don't wait for its end.
 */
export function usePolling(
  refresh: (cameInFront: boolean) => Promise<unknown>,
  pauseMs: number,
  active = true,
  hearing?: (news: () => void) => Off,
): void {
  const latest = useEffectEvent(refresh);
  const listen = useEffectEvent((news: () => void) => hearing?.(news) ?? (() => {}));
  useEffect(() => {
    if (!active) return;
    let timer: ReturnType<typeof setTimeout>;
    let busy = false;
    let ended = false;
    const mark = (now: boolean) => {
      busy = now;
    };
    async function round(cameInFront = false) {
      clearTimeout(timer);
      if (busy || ended || document.hidden) return;
      const pause = await whileBusy(mark, () => latest(cameInFront)).catch((error) =>
        console.warn('[polling] a refresh failed:', error),
      );
      timer = setTimeout(round, typeof pause === 'number' ? pause : pauseMs);
    }
    const comeInFront = () => round(true);
    void comeInFront();
    const off = all(onWindowEvent('visibilitychange', comeInFront), listen(round));
    return () => {
      ended = true;
      clearTimeout(timer);
      off();
    };
  }, [pauseMs, active]);
}
