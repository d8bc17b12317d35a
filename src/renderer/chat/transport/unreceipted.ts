import type { Connection } from './connection.ts';
import { handleEngineEvent } from './events.ts';
import type { Tab } from './tab.ts';
import { accept } from './turns.ts';

/** A prompt that left may be carried out, receipt or not: it counts as taken until the engine or the store says otherwise. */
export function takeUnreceipted(tab: Tab, connection: Connection): void {
  const { unreceipted } = tab;
  if (!unreceipted) return;
  tab.unreceipted = null;
  unreceipted.turn.onImageInterjectionAccepted?.();
  tab.setTurns(accept(tab.turns, unreceipted.turn, false));
  for (const event of unreceipted.events) handleEngineEvent(tab, connection, event);
}
