import type { HistoryItem } from '../../../shared/history/items.ts';
import { t } from '../../i18n/index.ts';
import {
  type ChatTurn,
  dbItemsToChatMessages,
  isBubbleMessage,
  reconcileAfterDbRefresh,
  withActiveAssistant,
} from '../rows/index.ts';
import { withdrawQuestions } from './close-question.ts';
import { readStoredEnd } from './history.ts';
import { isOverdueForGood, takeOverdueTurns } from './overdue.ts';
import { endStreaming } from './reducer/apply.ts';
import type { Tab } from './tab.ts';
import type { Rows } from './transcript.ts';
import { failTurn, replacePassing } from './turn-failure.ts';
import { type Execution, finish, isQuiet } from './turns.ts';
import { settleAnswers } from './unsure.ts';

/**
 * Takes from the store what the tab didn't hear while its connection was lost. It does so only while the engine is
 * quiet, since events and store would tell the same twice; the end of the engine's work asks again.
 * False when the store couldn't be read.
 */
export async function catchUp(tab: Tab): Promise<boolean> {
  const isRead = await readMissed(tab);
  if (!(await isOverdueForGood(tab))) return isRead;
  takeOverdueTurns(tab);
  return readMissed(tab);
}

async function readMissed(tab: Tab): Promise<boolean> {
  if (tab.missed !== 'something' || tab.away) return true;
  const { identity } = tab;
  tab.missed = 'reading';
  while (identity === tab.identity && isQuiet(tab.turns) && !tab.unreceipted) {
    const { turns } = tab;
    const { storedId } = tab.conversation;
    const read = await readStoredEnd(storedId, tab.options.profile);
    if (turns !== tab.turns || storedId !== tab.conversation.storedId || tab.unreceipted) continue;
    if (identity !== tab.identity) break;
    // In the middle of a turn the store holds but a part of what was missed.
    const isWhole = read && (read.length === 0 || read.at(-1)?.kind === 'assistant');
    tab.missed = isWhole ? 'nothing' : 'something';
    merge(tab, read);
    return read !== undefined;
  }
  tab.missed = 'something';
  return true;
}

/** Asks the store once more about turns of which nobody heard the end. */
export async function resolveDoubts(tab: Tab): Promise<boolean> {
  if (tab.missed === 'nothing' && hasDoubts(tab)) tab.missed = 'something';
  return catchUp(tab);
}

export const hasDoubts = (tab: Tab): boolean => tab.options.transcript.rows().some(isInDoubt);

const isInDoubt = (row: Rows[number]): boolean => isBubbleMessage(row) && row.outcomeUnknown === true;

/** Nobody looks any more for how these turns ended. */
export function endLooking(tab: Tab): void {
  if (!tab.looks) replacePassing(tab, 'connectionLost');
}

/** Without a store that can be read, what was heard stands. */
function merge(tab: Tab, items: readonly HistoryItem[] | undefined): void {
  const stored = dbItemsToChatMessages(items ?? []);
  if (tab.turns.executing) settleUnheardEnd(tab, tab.turns.executing, stored);
  // Whoever asks every few seconds mostly hears the same again.
  const told = JSON.stringify(items ?? null);
  const { transcript } = tab.options;
  const { merged } = tab;
  if (told !== merged?.told || transcript.rows() !== merged.rows || tab.turns !== merged.turns) {
    if (items && tab.turns.unsure.length > 0) settleAnswers(tab, stored);
    else tab.updateBegunRows((rows) => reconcileAfterDbRefresh(rows, stored));
    tab.merged = { told, rows: transcript.rows(), turns: tab.turns };
  }
  if (items) tab.options.onStoreRead?.(stored);
}

/** The turn ended while nobody listened: it went well if the store holds its answer. */
function settleUnheardEnd(tab: Tab, { turn, before = [] }: Execution, stored: Rows): void {
  withdrawQuestions(tab);
  for (const one of [...before, turn]) settleTurn(tab, one, stored);
  tab.setTurns({ ...finish(tab.turns), parked: tab.turns.stopped });
}

function settleTurn(tab: Tab, turn: ChatTurn, stored: Rows): void {
  tab.updateBegunRows((rows) => endStreaming(rows, turn));
  const lost = t('errors.connectionLost');
  const doubted = withActiveAssistant(tab.options.transcript.rows(), turn, 'failed', {
    error: lost,
    outcomeUnknown: true,
  });
  const failed =
    turn.status === 'running' &&
    reconcileAfterDbRefresh(doubted, stored).some(
      (row) => isInDoubt(row) && 'turnId' in row && row.turnId === turn.turnId,
    );
  if (failed) failTurn(tab, turn, lost, 'unknown');
  else if (turn.status === 'running') turn.status = 'completed';
}
