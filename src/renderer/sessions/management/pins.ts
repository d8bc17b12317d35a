import { jsonOf, textsOf } from '../../../shared/record.ts';
import { readItem, rootScopedKey, writeItem } from '../../storage.ts';
import { createStore } from '../../store.ts';

const PIN_KEY = 'ostrel.sidebar.pinnedSessions';

export type Pins = ReturnType<typeof createPins>;

/** The ids of the pinned conversations of all profiles and connections of the data root. */
export function createPins() {
  const key = rootScopedKey(PIN_KEY);
  const store = createStore<ReadonlySet<string>>(readPins(key));

  function updatePin(id: string, pinned: boolean): void {
    const next = new Set(store.get());
    if (pinned) next.add(id);
    else next.delete(id);
    writeItem(key, JSON.stringify([...next]));
    store.set(next);
  }

  return { get: store.get, subscribe: store.subscribe, updatePin };
}

/** A damaged list counts as empty; the next pin writes it anew. */
const readPins = (key: string): Set<string> => new Set(textsOf(jsonOf(readItem(key))));
