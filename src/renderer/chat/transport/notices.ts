/*
 * Turns engine payloads into toasts and, for a goal, into a row of the transcript. The parsers
 * decide whether a notice is shown or taken away, and the id they give links a toast to the
 * payload that later dismisses it. A goal is looked up by its turn in the session's ended turns,
 * whose record holds the row to stand behind and a flag that outlives the call.
 */
import { fieldsOf } from '../../../shared/record.ts';
import { t } from '../../i18n/index.ts';
import { dismissToast, toast } from '../../ui/index.ts';
import { insertAt } from '../rows/index.ts';
import { parseAgentNotice, parseAgentNoticeClear } from './payloads/notices.ts';
import { goalDisplayStatus } from './payloads/status.ts';
import { type Payload, trimmedText } from './payloads/text.ts';
import type { Tab } from './tab.ts';

const GOAL_NOTICE_MS = 8000;

export function showNotice(payload: Payload): void {
  const notice = parseAgentNotice(payload);
  if (!notice) return;
  const { id, text, level, durationMs } = notice;
  toast(text, { id, tone: TONES[level], durationMs });
}

export function clearNotice(payload: Payload): void {
  const id = parseAgentNoticeClear(payload);
  if (id !== undefined) dismissToast(id);
}

const TONES = { error: 'bad', warning: 'warn', success: 'ok', info: 'info' } as const;

/** After a turn the engine says how far its goal is. That stands once, right after the turn. */
export function showGoal(tab: Tab, payload: Payload): void {
  const turnId = trimmedText(payload, 'turn_id');
  if (turnId === '') showGoalWithoutTurn(tab, payload);
  const status = goalDisplayStatus(payload.goal);
  const ended = tab.session.ended.get(turnId);
  if (!status || !ended?.anchorId || ended.goalShown) return;
  const { anchorId } = ended;
  // Set before the row is inserted, so a repeated payload stops at the check above even when the
  // anchor row has gone and nothing was inserted.
  ended.goalShown = true;
  const reason = trimmedText(fieldsOf(payload.goal), 'reason');
  tab.options.transcript.update((rows) => {
    const anchor = rows.findIndex((row) => row.id === anchorId);
    if (anchor === -1) return rows;
    const id = `goal-status-${turnId}`;
    return insertAt(rows, anchor + 1, [{ id, role: 'agent', kind: 'goal_status', status, ...(reason && { reason }) }]);
  });
}

/** Some engines don't say to which turn their goal belongs. */
function showGoalWithoutTurn(tab: Tab, payload: Payload): void {
  // The mere presence of `turn_id` or `goal` rules this form out, even if the value is blank. The
  // id depends on mode, profile and session, not on the text.
  const text = trimmedText(payload, 'text');
  if ('turn_id' in payload || 'goal' in payload || text === '') return;
  const { connectionMode, profile } = tab.options;
  const id = `legacy-goal:${JSON.stringify([connectionMode, profile, tab.session.id])}`;
  toast(`${t('chat.goalStatus.notice')}\n${text}`, { id, durationMs: GOAL_NOTICE_MS });
}
