import { fieldsOf, textOf } from '../../../shared/record.ts';
import { isValidProfileName } from '../../profile-paths/index.ts';
import { FINISHED_HISTORY_SQL } from '../sql/index.ts';
import { getDbConnection } from '../store.ts';

const HISTORY_SOURCES = ['desktop', 'tui', 'cli'];
const HISTORY_END_REASONS = ['tui_close', 'tui_shutdown', 'ws_orphan_reap', 'idle_timeout', 'lru_evict', 'cli_close'];

/** Whether a conversation of the local engine has ended for good; false when that can't be told. */
export function isFinishedLocalHistory(sessionId: unknown, profile: unknown): boolean {
  if (typeof sessionId !== 'string' || sessionId === '' || !isValidProfileName(profile)) return false;
  try {
    return hasFinishedHistoryMarker(getDbConnection(true, profile)?.prepare(FINISHED_HISTORY_SQL).get(sessionId));
  } catch {
    return false; // An older store without the columns, or one that is busy.
  }
}

export function hasFinishedHistoryMarker(session: unknown): boolean {
  const { source, end_reason: reason, ended_at: end } = fieldsOf(session);
  const ended = typeof end === 'number' && Number.isFinite(end) && end > 0;
  return ended && HISTORY_SOURCES.includes(textOf(source)) && HISTORY_END_REASONS.includes(textOf(reason));
}
