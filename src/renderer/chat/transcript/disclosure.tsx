import { createContext, type ReactNode, useCallback, useContext, useState, useSyncExternalStore } from 'react';

const MOST_KEYS = 512;

/** Which details of a transcript the user has opened. Outlives the rows that show them. */
export class DisclosureStore {
  readonly values = new Map<string, boolean>();
  readonly listeners = new Set<() => void>();

  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  };

  clear(): void {
    this.values.clear();
    this.#notify();
  }

  get(key: string): boolean | undefined {
    return this.values.get(key);
  }

  set(key: string, open: boolean): void {
    this.values.delete(key); // Insertion order says which entry was written longest ago.
    this.values.set(key, open);
    const [oldest] = this.values.keys();
    if (this.values.size > MOST_KEYS && oldest !== undefined) this.values.delete(oldest);
    this.#notify();
  }

  #notify() {
    for (const listener of this.listeners) listener();
  }
}

const DisclosureContext = createContext<DisclosureStore | null>(null);

/** Gives all below it one memory. To begin anew, mount it under another `key`. */
export function ToolDisclosureProvider({ children }: { children: ReactNode }) {
  const [store] = useState(() => new DisclosureStore());
  return <DisclosureContext value={store}>{children}</DisclosureContext>;
}

const subscribeNothing = () => () => {};

/** Whether something is open, and its setter. Without a provider each component remembers for itself. */
export function useToolDisclosure(key: string, defaultOpen = false): [open: boolean, setOpen: (open: boolean) => void] {
  const store = useContext(DisclosureContext);
  const [own, setOwn] = useState(defaultOpen);
  const open = useSyncExternalStore(store?.subscribe ?? subscribeNothing, () =>
    store ? (store.get(key) ?? defaultOpen) : own,
  );
  const setOpen = useCallback((next: boolean) => (store ? store.set(key, next) : setOwn(next)), [store, key]);
  return [open, setOpen];
}
