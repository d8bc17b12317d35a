import { type SessionInitiatorKind, sessionSourceGroup } from '../../../shared/history/sessions.ts';

/** In the order of their buttons. A search under "history" covers every source. */
export const sourceFilters = ['history', 'scheduled', 'channels', 'other'] as const;
export type SourceFilter = (typeof sourceFilters)[number];

const NAMED_CHANNELS = new Map([
  ['weixin', 'weixin'],
  ['wecom', 'wecom'],
  ['wecom_callback', 'wecom'],
]);

/** The key of the words that say where a conversation came from. */
export function sourceLabel(row: { source: string; initiatorKind?: SessionInitiatorKind | null }): string {
  const group = sessionSourceGroup({ source: row.source, initiatorKind: row.initiatorKind ?? null });
  return `sessions.sourceTag.${(group === 'channels' && NAMED_CHANNELS.get(row.source)) || group}`;
}
