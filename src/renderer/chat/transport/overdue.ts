import { pause } from '../../pause.ts';
import { type ChatMessage, insertAt, isAssistantError } from '../rows/index.ts';
import { noteMissed, type Tab } from './tab.ts';
import { isOverdue, takeOverdue } from './turns.ts';

const REST_MS = 5000;
/** An engine may take its time before it begins, and say nothing. */
const SILENT_REST_MS = 60_000;

/**
 * Whether a prompt still waits that the engine has taken, after the engine has rested for a while. Its answer was shown as
 * a turn of the engine's own, since its receipt named another one, or it got lost.
 */
export async function isOverdueForGood(tab: Tab): Promise<boolean> {
  const { identity, turns } = tab;
  const isStill = () =>
    identity === tab.identity &&
    isOverdue(tab.turns) &&
    tab.turns.waiting[0] === turns.waiting[0] &&
    tab.turns.unsure === turns.unsure;
  if (!isStill()) return false;
  await pause(turns.unsure.length > 0 ? REST_MS : SILENT_REST_MS);
  return isStill() && !tab.unreceipted;
}

/** From now on they count as turns whose end nobody heard. */
export function takeOverdueTurns(tab: Tab): void {
  takeFailure(tab);
  tab.setTurns(takeOverdue(tab.turns));
  noteMissed(tab);
}

/** The store doesn't know why there is no answer. */
function takeFailure(tab: Tab): void {
  const { waiting, unsure } = tab.turns;
  const [turn] = waiting;
  const ids = unsure.map(({ turnId }) => turnId);
  const isFailure = (row: ChatMessage) => isAssistantError(row) && 'turnId' in row && ids.includes(row.turnId ?? '');
  const failure = tab.options.transcript.rows().find(isFailure);
  if (!turn || !failure || waiting.length > 1) return;
  turn.status = 'failed';
  tab.options.transcript.update((rows) => {
    const others = rows.filter((row) => row !== failure);
    const at = others.findLastIndex(({ id }) => id === turn.userId) + 1;
    return insertAt(others, at, [{ ...failure, turnId: turn.turnId } as ChatMessage]);
  });
}
