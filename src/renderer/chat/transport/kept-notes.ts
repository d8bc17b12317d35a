import { fieldsOf, jsonOf } from '../../../shared/record.ts';
import { keepLastingItem, restoreLastingItems } from '../../lasting-items.ts';
import { readItem, rootScopedKey } from '../../storage.ts';

/**
 * What a conversation's next page must know of its engine: for this very window when the engine ends with Quorvel, and
 * else beyond a quit.
 */
type Kind = 'asked' | 'pictures';

const keyOf = (kind: Kind, id: string | null) => `${kind}-in-${id}`;
const farKey = (kind: Kind) => rootScopedKey(`${kind}-elsewhere`);

export async function readNote(kind: Kind, isFar: boolean, id: string | null): Promise<unknown> {
  if (!isFar) return jsonOf(sessionStorage.getItem(keyOf(kind, id)));
  await restoreLastingItems();
  return fieldsOf(jsonOf(readItem(farKey(kind))))[keyOf(kind, id)];
}

/** `text` is JSON, or nothing when there is nothing to know any more. */
export function writeNote(kind: Kind, isFar: boolean, id: string | null, text: string): void {
  const key = keyOf(kind, id);
  try {
    if (isFar) {
      const { [key]: known, ...others } = fieldsOf(jsonOf(readItem(farKey(kind))));
      if (text === '' && known === undefined) return;
      const all = text === '' ? others : { ...others, [key]: JSON.parse(text) };
      const item = Object.keys(all).length > 0 ? JSON.stringify(all) : null;
      keepLastingItem(farKey(kind), item).catch((error) => console.warn('[chat] a note is not kept', error));
    } else if (text === '') sessionStorage.removeItem(key);
    else sessionStorage.setItem(key, text);
  } catch {
    // Full or switched off: the next page does without.
  }
}
