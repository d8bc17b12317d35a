import type { ChatMessage } from '../../../conversation/index.ts';
import { reconciliationKey } from './keys.ts';

/**
 * The rows of an earlier session without the turn that ran while it was compressed: that went along, and stands below the
 * summary. `later` are the rows from the summary on.
 */
export function withoutCarriedOver(earlier: readonly ChatMessage[], later: readonly ChatMessage[]): ChatMessage[] {
  const begin = earlier.findLastIndex((row) => row.role === 'user');
  const last = earlier.slice(Math.max(0, begin));
  const went = last.every((row, at) => {
    const twin = later[at + 1];
    return twin && reconciliationKey(row) === reconciliationKey(twin);
  });
  return begin !== -1 && went ? earlier.slice(0, begin) : [...earlier];
}
