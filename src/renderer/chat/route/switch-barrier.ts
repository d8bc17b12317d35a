import { createStore } from '../../store.ts';

export type SwitchBarrier = ReturnType<typeof createSwitchBarrier>;

/** Holds a chat's messages back while its model is being switched. Its value says whether one is. */
export function createSwitchBarrier() {
  const { get, set, subscribe } = createStore(false);
  let pending: Promise<boolean> | undefined;

  return {
    get,
    subscribe,
    /** `choose` answers whether the new route is in effect, and never rejects. False at once during another switch. */
    async hold(choose: () => Promise<boolean>): Promise<boolean> {
      if (pending) return false;
      set(true);
      pending = choose();
      try {
        return await pending;
      } finally {
        pending = undefined;
        set(false);
      }
    },
    /** Whether a message may go on: false when it waited for a switch that failed. */
    passed: (): boolean | Promise<boolean> => pending ?? true,
  };
}
