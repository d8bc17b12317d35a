/*
 * Keeps a set of listeners for each event name and calls them in the order they were added; `on`
 * gives back the function that removes its listener.
 */
import type { AppWindow, WindowEvents } from '../types.ts';

export interface Emitter {
  on: AppWindow['on'];
  emit<E extends keyof WindowEvents>(event: E, ...values: WindowEvents[E]): void;
}

export function createEmitter(): Emitter {
  // biome-ignore lint/suspicious/noExplicitAny: `on` ties each listener to the values of its event.
  const listeners = new Map<string, Set<(...values: any[]) => void>>();
  return {
    on(event, listener) {
      const all = listeners.get(event) ?? new Set();
      listeners.set(event, all.add(listener));
      return () => all.delete(listener);
    },
    emit(event, ...values) {
      // Goes over a copy: listeners added meanwhile wait for the next event.
      for (const listener of [...(listeners.get(event) ?? [])]) listener(...values);
    },
  };
}
