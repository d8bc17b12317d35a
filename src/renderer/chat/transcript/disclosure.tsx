import { createContext, type ReactNode, useContext, useState } from 'react';
import { createStore, type Store, useStore } from '../../store.ts';

const MOST_KEYS = 512;

/** Which details of a transcript the user has opened, oldest choice first. Outlives the rows that show them. */
type DisclosureStore = Store<ReadonlyMap<string, boolean>>;

const createDisclosureStore = (): DisclosureStore => createStore<ReadonlyMap<string, boolean>>(new Map());

const DisclosureContext = createContext<DisclosureStore | null>(null);

/** Gives all below it one memory. To begin anew, mount it under another `key`. */
export function ToolDisclosureProvider({ children }: { children: ReactNode }) {
  const [store] = useState(createDisclosureStore);
  return <DisclosureContext value={store}>{children}</DisclosureContext>;
}

/** Whether something is open, and its setter. Without a provider each component remembers for itself. */
export function useToolDisclosure(key: string, defaultOpen = false): [open: boolean, setOpen: (open: boolean) => void] {
  const shared = useContext(DisclosureContext);
  const [store] = useState(() => shared ?? createDisclosureStore());
  const open = useStore(store, (choices) => choices.get(key) ?? defaultOpen);
  const setOpen = (next: boolean) =>
    store.update((choices) =>
      new Map([...choices].filter(([other]) => other !== key).slice(1 - MOST_KEYS)).set(key, next),
    );
  return [open, setOpen];
}
