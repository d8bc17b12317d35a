import { setTimeout as wait } from 'node:timers/promises';
import {
  getDbConnection,
  hasStore,
  inTransaction,
  isStoreBusy,
  type Store,
  storePath,
  withoutWaiting,
} from './store.ts';

const RETRY_MS = 20;

/** How long a write waits for the engine when somebody looks at a dialog meanwhile. */
export const WATCHED_PATIENCE_MS = 3_000;
/** How long one waits that would otherwise be lost. */
export const UNWATCHED_PATIENCE_MS = 120_000;

/** The write that was asked for last, by store. */
const queues = new Map<string, Promise<unknown>>();

/**
 * Writes to a profile's store as soon as the engine isn't, in the order of asking and without holding up the main
 * process. `write` may be tried several times, so it must be one statement or one transaction.
 */
export function whenStoreIsFree<T>(profile: string, patienceMs: number, write: (db: Store) => T): Promise<T> {
  const path = storePath(profile);
  const deadline = performance.now() + patienceMs;
  const before = queues.get(path);
  let isNext = false;
  const turn = Promise.allSettled([before]).then(() => {
    isNext = true;
  });

  async function keepTrying(): Promise<T> {
    for (await Promise.race([turn, wait(RETRY_MS)]); ; await wait(RETRY_MS)) {
      // Another data root has another store under the same profile name.
      const db = storePath(profile) === path ? getDbConnection(false, profile) : null;
      if (!db) throw new Error('session-store-unavailable');
      try {
        if (isNext) return withoutWaiting(db, () => write(db));
      } catch (error) {
        if (!isStoreBusy(error)) throw error;
      }
      if (performance.now() >= deadline) throw new Error('session-store-busy');
    }
  }

  const written = keepTrying();
  queues.set(
    path,
    turn.then(() => Promise.allSettled([written])).then(() => {}),
  );
  return written;
}

/**
 * Keeps what the application adds to a conversation, all of `write` or nothing. False where this machine has no store,
 * because it only drives an engine elsewhere.
 */
export async function keepInStore(profile: string, write: (db: Store) => void): Promise<boolean> {
  if (!hasStore(profile)) return false;
  await whenStoreIsFree(profile, UNWATCHED_PATIENCE_MS, (db) => inTransaction(db, 'write', () => write(db)));
  return true;
}

/** Every write that waits now has been made or given up. */
export const waitingWritesEnded = (): Promise<unknown> => Promise.all(queues.values());
