import { setTimeout as wait } from 'node:timers/promises';
import { getDbConnection, type Store, storeLease } from '../store.ts';
import { UNWATCHED_PATIENCE_MS, whenStoreIsFree } from '../when-free.ts';

/** How long one slice should keep the main process, and the engine's writes, waiting. */
export const SLICE_MS = 10;

export type Slices = ReturnType<typeof createSlices>;

/** A profile's store for long work in short pieces. The work fails once the store was let go of, or the root changed. */
export function createSlices(profile: string) {
  const holds = storeLease(profile);

  function held(db: Store | null): Store {
    if (!db || !holds()) throw new Error('session-store-unavailable');
    return db;
  }

  return {
    /** Good until the next `await`. */
    reader: (): Store => held(holds() ? getDbConnection(true, profile) : null),

    async write<T>(slice: (db: Store) => T): Promise<T> {
      if (!holds()) throw new Error('session-store-unavailable');
      const result = await whenStoreIsFree(profile, UNWATCHED_PATIENCE_MS, (db) => slice(held(db)));
      // The engine doesn't queue for the lock: it looks now and then, and must find the store free.
      await wait(SLICE_MS);
      return result;
    },
  };
}
