import { CONNECTION_LOST } from './session/errors.ts';
import type { Tab } from './tab.ts';
import { failTurn } from './turn-failure.ts';
import { abandon, hasWork } from './turns.ts';

/** An idle engine begins the next prompt at once. After this long it has none, whatever became of it. */
const START_OVERDUE_MS = 30_000;

/** Nothing more will be heard of what the engine does for this tab. Queued messages wait for the user. */
export function endWork(tab: Tab): void {
  const turn = tab.turns.executing?.turn;
  if (turn?.status === 'running') failTurn(tab, turn, CONNECTION_LOST);
  endWaiting(tab);
  tab.setTurns({ ...abandon(tab.turns), parked: true });
}

/** While nobody listened, the engine may have answered them, or begun to. */
export function endWaiting(tab: Tab): void {
  for (const { turn } of tab.turns.waiting) failTurn(tab, turn, CONNECTION_LOST);
  tab.setTurns({ ...tab.turns, waiting: [], waitingIsNext: false });
}

/** The engine says that it is idle. If it has taken prompts that it then never begins, the tab must not wait for ever. */
export function expectStart(tab: Tab): void {
  const { turns } = tab;
  if (!hasWork(turns)) return;
  setTimeout(() => {
    if (tab.turns === turns) endWork(tab);
  }, START_OVERDUE_MS);
}
