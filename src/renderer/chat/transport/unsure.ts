/*
 * Checks the turns listed in `tab.turns.unsure` against the stored rows. The rows are merged with
 * the store twice, once as they stand and once with the doubtful answers taken out, and the second
 * result is used only if its words differ. Completed turns that then have no answer are failed if
 * a later answer exists, and otherwise handed to `settle`. The row update has to run first, since
 * its callback sets the variables that the rest reads.
 */
import { t } from '../../i18n/index.ts';
import { type ChatMessage, type ChatTurn, isAside, isBubbleMessage, reconcileAfterDbRefresh } from '../rows/index.ts';
import type { Tab } from './tab.ts';
import type { Rows } from './transcript.ts';
import { failTurn } from './turn-failure.ts';
import { settle } from './turns.ts';

/** Takes from the store which question each turn has answered, where that was a guess. */
export function settleAnswers(tab: Tab, stored: Rows): void {
  const { unsure } = tab.turns;
  let unanswered: readonly ChatTurn[] = [];
  let isKnown = true;
  tab.updateBegunRows((rows) => {
    const merged = reconcileAfterDbRefresh(rows, stored);
    // The store doesn't know why a turn has failed.
    if (unsure.some(({ status, inDoubt }) => status === 'failed' && !inDoubt)) return merged;
    // Taking the old answers out first lets the stored ones stand under their own questions, not
    // where a guess had put them.
    const anew = reconcileAfterDbRefresh(withoutAnswers(unsure, rows, wordsOf(stored)), stored);
    const open = unsure.filter((turn) => isUnanswered(turn, anew));
    // With two unsure turns, one still open gives 1 < 2 and counts as known. Both open, or an
    // empty list, counts as not known, and the plain merge stays.
    isKnown = open.length < unsure.length;
    // Equal words mean that the guess was right: `unanswered` stays empty, so no turn is failed
    // below.
    if (wordsOf(merged) === wordsOf(anew) || !isKnown) return merged;
    unanswered = open.filter(({ status }) => status === 'completed');
    return anew;
  });
  if (!isKnown) return; // The store will know more at the engine's next rest.
  const rows = tab.options.transcript.rows();
  const lastAnswer = rows.findLastIndex(isAnswer);
  // Judged on one snapshot of the rows, so failing one turn can't change the verdict on the next.
  // A question that is no longer among the rows has index -1 and is lost as soon as there is any
  // answer.
  const isLost = ({ userId }: ChatTurn) => rows.findIndex(({ id }) => id === userId) < lastAnswer;
  for (const turn of unanswered.filter(isLost)) failTurn(tab, turn, t('errors.connectionLost'), 'unknown');
  tab.setTurns(
    settle(
      tab.turns,
      unanswered.filter((turn) => !isLost(turn)),
    ),
  );
}

function withoutAnswers(turns: readonly ChatTurn[], rows: Rows, told: string): Rows {
  const ids = new Set(turns.flatMap(({ turnId, userId }) => [turnId, userId]));
  const isTheirs = (row: ChatMessage) => ids.has(row.id) || ('turnId' in row && ids.has(row.turnId ?? ''));
  const first = rows.findIndex(isTheirs);
  // Thoughts belong to no turn.
  const start = rows.findLastIndex((row, index) => index < first && row.kind !== 'reasoning') + 1;
  // From `start` on, each row is filtered, whichever turn it belongs to, because a wrong guess
  // shifts the answers after it too.
  return first === -1
    ? rows
    : [...rows.slice(0, start), ...rows.slice(start).flatMap((row) => withoutAnswer(row, told))];
}

/** What only this interface knows stays. */
function withoutAnswer(row: ChatMessage, told: string): ChatMessage[] {
  if (row.role === 'user') return [row];
  if (!isBubbleMessage(row)) return [];
  // The row carries a mark that has to survive, so only its words go, and only if the store has
  // them; otherwise they would show twice. Whitespace doesn't count in this comparison.
  if (row.outcomeUnknown || row.interrupted) return [told.includes(wordsOf([row])) ? { ...row, content: '' } : row];
  return isAside(row) || row.localOnly || row.error ? [row] : [];
}

const isAnswer = (row: ChatMessage) => row.role === 'agent' && isBubbleMessage(row) && !row.error && !isAside(row);

function isUnanswered({ userId }: ChatTurn, rows: Rows): boolean {
  const question = rows.findIndex(({ id }) => id === userId);
  const next = rows[question + 1];
  // A question that isn't among the rows is not reported as unanswered.
  return question !== -1 && (next === undefined || next.role === 'user');
}

/** Who says what, in whatever pieces. */
const wordsOf = (rows: Rows): string =>
  rows
    .flatMap((row) => (isBubbleMessage(row) ? (row.role === 'user' ? `\0${row.content}\0` : row.content) : []))
    .join('')
    .replaceAll(/\s/g, '');
