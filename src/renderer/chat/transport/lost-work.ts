import { t } from '../../i18n/index.ts';
import { pause } from '../../pause.ts';
import { noteMissed, type Tab } from './tab.ts';
import { failTurn } from './turn-failure.ts';
import { abandon, cancelWaiting } from './turns.ts';

const STOP_OVERDUE_MS = 10_000;
const LOOK_AGAIN_MS = 20;

/**
 * Waits for the end of a turn that the user stopped. Behind one that doesn't end a prompt would never be answered, so
 * its session is left.
 */
export async function awaitStop(tab: Tab): Promise<void> {
  const { executing } = tab.turns;
  if (!executing?.started || executing.turn.status !== 'interrupted') return;
  const overdue = performance.now() + STOP_OVERDUE_MS;
  while (tab.turns.executing?.turn === executing.turn) {
    if (performance.now() < overdue) await pause(LOOK_AGAIN_MS);
    else {
      tab.session.mustReopen = true;
      tab.setTurns(abandon(tab.turns));
    }
  }
}

/** Nothing more will be heard of what the engine does for this tab. Queued messages wait for the user. */
export function endWork(tab: Tab): void {
  doubtTurn(tab);
  endWaiting(tab);
  tab.setTurns({ ...abandon(tab.turns), parked: true });
}

/** Nobody heard how the present turn ended. The store is asked once the engine is quiet. */
export function doubtTurn(tab: Tab): void {
  const turn = tab.turns.executing?.turn;
  if (turn?.status !== 'running') return;
  failTurn(tab, turn, t('errors.connectionLost'), 'unknown');
  noteMissed(tab);
}

/** While nobody listened, the engine may have answered them, or begun to. */
export function endWaiting(tab: Tab): void {
  for (const turn of tab.turns.waiting) failTurn(tab, turn, t('errors.connectionLost'), 'unknown');
  tab.setTurns(cancelWaiting(tab.turns));
}
