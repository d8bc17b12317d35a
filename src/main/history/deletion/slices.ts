import { setTimeout as wait } from 'node:timers/promises';
import { getDbConnection, type Store, storeLease } from '../store.ts';
import { UNWATCHED_PATIENCE_MS, whenStoreIsFree } from '../when-free.ts';

/** How long one slice should keep the main process, and the engine's writes, waiting. */
export const SLICE_MS = 10;

/** A store for long work in short pieces. */
export interface Slices {
  /** Good until the next `await`. */
  reader(): Store;
  write<T>(slice: (db: Store) => T): Promise<T>;
}

export interface ProfileSlices extends Slices {
  holds(): boolean;
  /** Another profile's, for as long as this one's. */
  besides(profile: string): ProfileSlices;
}

/** A profile's store. The work fails once the store was let go of, or the root changed. */
export function createSlices(profile: string, holds = storeLease(profile)): ProfileSlices {
  function held(db: Store | null): Store {
    if (!db || !holds()) throw new Error('session-store-unavailable');
    return db;
  }

  return {
    holds,
    besides: (other) => createSlices(other, holds),
    reader: () => held(holds() ? getDbConnection(true, profile) : null),

    async write(slice) {
      if (!holds()) throw new Error('session-store-unavailable');
      const result = await whenStoreIsFree(profile, UNWATCHED_PATIENCE_MS, (db) => slice(held(db)));
      // The engine doesn't queue for the lock: it looks now and then, and must find the store free.
      await wait(SLICE_MS);
      return result;
    },
  };
}
