import { createStore, withChanges } from '../store.ts';

/** A store of one record, changed field by field. */
export function createPaneStore<State extends object>(initial: State) {
  const { get, subscribe, update } = createStore(initial);
  return { get, subscribe, change: (changes: Partial<State>) => update((state) => withChanges(state, changes)) };
}
