import { useSyncExternalStore } from 'react';

const LOOK_EVERY_MS = 60_000;

const listeners = new Set<() => void>();
let timer: ReturnType<typeof setInterval> | undefined;

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  // A computer that slept would come too late to a timer for midnight.
  timer ??= setInterval(() => {
    for (const tell of listeners) tell();
  }, LOOK_EVERY_MS);
  return () => {
    listeners.delete(listener);
    if (listeners.size > 0) return;
    clearInterval(timer);
    timer = undefined;
  };
}

/** The present day as `toDateString` writes it. Redraws when the next one begins. */
export const useToday = (): string => useSyncExternalStore(subscribe, () => new Date().toDateString());
