import { useSyncExternalStore } from 'react';

/** A value that can be read and followed. Its functions may be passed on without their object. */
export interface ReadableStore<T> {
  /** The same value until it changes. */
  get(): T;
  /** Calls `listener` after each change, until the returned function is called. */
  subscribe(listener: () => void): () => void;
}

export interface Store<T> extends ReadableStore<T> {
  /** Takes effect at once. The value that is there already tells nobody. */
  set(next: T): void;
  update(change: (value: T) => T): void;
}

/** State that lives outside of React. Values are replaced, never changed in place. */
export function createStore<T>(initial: T): Store<T> {
  let value = initial;
  const listeners = new Set<() => void>();

  function set(next: T): void {
    if (Object.is(next, value)) return;
    value = next;
    for (const listener of listeners) listener();
  }

  return {
    get: () => value,
    set,
    update: (change) => set(change(value)),
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

/** The record with these fields changed; the very same one when they hold that already, so that nobody is told. */
export function withChanges<T extends object>(record: T, changes: Partial<T>): T {
  const changed = Object.entries(changes).some(([name, value]) => !Object.is(Reflect.get(record, name), value));
  return changed ? { ...record, ...changes } : record;
}

/**
 * The store's value; redraws when it changes. With `select`, only when that part does: it must give something that
 * the value holds, or a primitive, never a new object.
 */
export function useStore<T>(store: ReadableStore<T>): T;
export function useStore<T, Part>(store: ReadableStore<T>, select: (value: T) => Part): Part;
export function useStore<T, Part>(store: ReadableStore<T>, select?: (value: T) => Part): T | Part {
  return useSyncExternalStore<T | Part>(store.subscribe, select ? () => select(store.get()) : store.get);
}
