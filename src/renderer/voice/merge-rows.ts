import type { ChatMessage } from '../conversation/index.ts';

/** A call's rows take their namesakes' places; a new one stands before the next that is shown already, or at the end. */
export function mergeVoiceRows(
  rows: readonly ChatMessage[],
  voice: readonly ChatMessage[],
  removed: readonly string[] = [],
): ChatMessage[] {
  const shown = new Set(rows.map(({ id }) => id));
  const inPlaceOf = new Map<string, ChatMessage[]>();
  let collected: ChatMessage[] = [];
  for (const row of voice) {
    collected.push(row);
    if (!shown.has(row.id)) continue;
    inPlaceOf.set(row.id, collected);
    collected = [];
  }
  return [...rows.flatMap((row) => inPlaceOf.get(row.id) ?? (removed.includes(row.id) ? [] : [row])), ...collected];
}
