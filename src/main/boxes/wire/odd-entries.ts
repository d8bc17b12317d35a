import { fieldsOf, ifText } from '../../../shared/record.ts';
import { isFilled } from './fields.ts';

/** An entry of a box's list that can't be used, as far as it says which it is. What it brought before stays. */
export interface OddEntry {
  /** Missing where the entry doesn't even name itself. */
  key?: string | null;
  name: string;
}

/** The code of such an entry at its row. */
export const ENTRY_INVALID = 'entry-invalid' as const;

/** Reads each entry by itself, so that an odd one, or the second of a name, costs only itself. */
export function readEach<T>(
  entries: readonly unknown[],
  field: string,
  read: (entry: unknown) => T,
): { usable: T[]; odd: OddEntry[] } {
  const [usable, odd, seen]: [T[], OddEntry[], Set<unknown>] = [[], [], new Set()];
  for (const entry of entries) {
    const { [field]: key, displayName, name, title } = fieldsOf(entry);
    try {
      if (seen.has(key)) throw new Error('duplicate');
      usable.push(read(entry));
      seen.add(key);
    } catch {
      const shown = [displayName, name, title, key].map(ifText).find(isFilled) ?? '—';
      odd.push({ name: shown, ...(isFilled(key) && !seen.has(key) && { key }) });
    }
  }
  return { usable, odd };
}
