import { unfinishedBatches } from '../delegation/index.ts';
import { type ChatTurn, isBubbleMessage, markUnanswered } from '../rows/index.ts';
import { withdrawQuestions } from './close-question.ts';
import { completionErrorMessage, completionFailed, readImageCountRecovery } from './payloads/completion.ts';
import { type Payload, trimmedText } from './payloads/text.ts';
import { addTurnUsage, usageFromPayload } from './payloads/usage.ts';
import { applyDashboardStreamEvent } from './reducer/apply.ts';
import { dashboardClientRouteIdentity } from './route/selection.ts';
import { noteMissed, type Tab } from './tab.ts';
import type { Rows } from './transcript.ts';
import { failTurn } from './turn-failure.ts';
import { finish, isOther } from './turns.ts';

/** The engine has ended a turn, which this gives: shows the whole answer, or why there is none, and counts what it used. */
export function completeTurn(tab: Tab, payload: Payload): ChatTurn | null {
  const { session, turns } = tab;
  const engineTurnId = trimmedText(payload, 'turn_id') || undefined;
  const told = engineTurnId !== undefined && session.ended.has(engineTurnId);
  if (told || isOther(turns.executing, engineTurnId)) return null;

  // The next one may be due already.
  const isLate = session.unexplained !== undefined && !turns.executing?.started;
  const turn = (isLate ? session.unexplained : turns.executing?.turn) ?? null;
  const failed = completionFailed(payload);
  const error = failed ? completionErrorMessage(payload) : '';
  const tooManyImages = readImageCountRecovery(payload) !== undefined;
  // Of a turn that the tab joined in the middle, the answer may have been read from the store before its end was told.
  const joined = turns.executing?.engineTurnId === undefined;
  tab.updateBegunRows((messages) => {
    if (joined && standsAtEnd(messages, payload)) return messages;
    const answer = { type: 'message.complete', payload: failed ? withoutErrorText(payload, error) : payload };
    const options = { activeTurn: turn, renderAssistantDeltas: true };
    const { messages: rows } = applyDashboardStreamEvent({ messages, reasoningSegmentClosed: false }, answer, options);
    const endedWell = !failed && turn?.status === 'running' && payload.status !== 'interrupted';
    return endedWell ? markUnanswered(rows, turn) : rows;
  });
  session.reasoningSegmentClosed = false;
  session.lastError = undefined;
  session.unexplained = undefined;
  if (failed) {
    if (turn?.status === 'running' || turn?.status === 'completed') failTurn(tab, turn, error);
    // After other failures the session may be in no state to go on.
    session.mustReopen = !tooManyImages;
  }
  if (engineTurnId !== undefined) {
    const anchorId = lastBubbleOf(tab.options.transcript.rows(), turn);
    session.ended.set(engineTurnId, anchorId === undefined ? {} : { anchorId });
  }
  countUsage(tab, turn, payload, failed);
  if (turns.executing?.engineOwn || unfinishedBatches(tab.options.transcript.rows()).length > 0) noteMissed(tab);

  // By a picture, or from elsewhere: what was said into the turn may have been heeded or not.
  if (turn?.status === 'running' && payload.status === 'interrupted') turn.status = 'interrupted';
  // An interrupt ends what the turn asked, too.
  withdrawQuestions(tab);
  if (!isLate) tab.setTurns(finish(tab.turns));
  tab.options.setToolProgress(null);
  return turn;
}

function standsAtEnd(rows: Rows, payload: Payload): boolean {
  const last = rows.at(-1);
  const isStored = last && isBubbleMessage(last) && last.role === 'agent' && last.turnId === undefined && !last.pending;
  return isStored === true && last.content.trim() === trimmedText(payload, 'text');
}

/** An error that came in place of an answer is shown once, as an error. */
function withoutErrorText(payload: Payload, error: string): Payload {
  const text = trimmedText(payload, 'text') || trimmedText(payload, 'rendered');
  return text.replace(/^error:\s*/i, '') === error ? { ...payload, text: '', rendered: '' } : payload;
}

function countUsage(tab: Tab, turn: ChatTurn | null, payload: Payload, failed: boolean): void {
  const usage = usageFromPayload(payload);
  if (failed && !usage) return;
  const { options, routeOfTurn } = tab;
  const sameRoute = turn !== null && routeOfTurn.get(turn) === dashboardClientRouteIdentity(options);
  const rows = options.transcript.rows();
  const choosesItself = sameRoute && !options.model.trim() && !failed && usage !== null;
  options.setUsage((before) => ({
    ...addTurnUsage(before, usage, rows, sameRoute),
    ...(choosesItself && { choosesItself }),
  }));
}

function lastBubbleOf(rows: Rows, turn: ChatTurn | null): string | undefined {
  const isAnchor = (row: Rows[number]) =>
    isBubbleMessage(row) && turn !== null && (row.turnId === turn.turnId || row.id === turn.userId);
  return rows.findLast(isAnchor)?.id;
}
