import type { RemoteRequestConfig } from '../address.ts';
import { previewHttpSessionDeletion } from './deletion.ts';
import { remoteGetSessionSummary } from './list.ts';

/**
 * The sessions that a conversation had before this one, the nearest first. What a deletion would take is the only place
 * where an engine names them; one that can't say it has none.
 */
export async function remoteEarlierSessions(
  config: RemoteRequestConfig,
  sessionId: string,
  signal?: AbortSignal,
): Promise<string[]> {
  const plan = await previewHttpSessionDeletion(config, [sessionId]).catch(() => undefined);
  const others = plan?.rows.filter(({ segment_id }) => segment_id !== sessionId) ?? [];
  if (others.length === 0) return [];
  const read = [sessionId, ...others.map(({ segment_id }) => segment_id)].map(async (id) => {
    const summary = await remoteGetSessionSummary(config, id, signal);
    return { id, startedAt: summary?.startedAt ?? 0 };
  });
  const [own, ...segments] = await Promise.all(read);
  return segments
    .filter(({ startedAt }) => own && startedAt < own.startedAt)
    .sort((a, b) => b.startedAt - a.startedAt)
    .map(({ id }) => id);
}
