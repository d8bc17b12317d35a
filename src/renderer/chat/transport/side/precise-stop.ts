import type { Connection } from '../connection.ts';
import type { Tab } from '../tab.ts';
import { notBegun, park } from '../turns.ts';
import type { Stop } from '../types.ts';

const TAB_STOP_TIMEOUT_MS = 10_000;

/** A stop for messages of which nothing has left yet, as while they wait for their server; nothing for any others. */
export function captureWithdrawal(tab: Tab, connection: Connection, abort: () => Promise<void>): Stop | undefined {
  const isUnsent = () =>
    !connection.client && !tab.turns.executing && !tab.unreceipted && tab.turns.preparing.length > 0;
  if (!isUnsent()) return undefined;
  return async () => {
    if (!isUnsent()) return false;
    await abort();
    return true;
  };
}

/**
 * A stop for exactly the turn that runs now, which says whether that has really ended; nothing when the tab has other
 * work that a stop would leave in doubt. For an image, whose prompt follows at once, the engine must be idle too.
 */
export function captureStopForClose(tab: Tab, connection: Connection, forImage = false): Stop | undefined {
  const { client } = connection;
  const { identity, session } = tab;
  const execution = tab.turns.executing;
  const isUnchanged = () =>
    client === connection.client && client?.connected === true && identity === tab.identity && session === tab.session;
  const isPossible = () =>
    tab.turns.executing?.turn === execution?.turn &&
    execution?.turn.status === 'running' &&
    tab.turns.running === true &&
    notBegun(tab.turns).length === 0 &&
    tab.onEvent === null &&
    !session.reclaimed &&
    !tab.view.get().backgroundPending;
  const sessionId = session.id;
  if (!client || sessionId === null || execution?.engineTurnId === undefined || !isUnchanged() || !isPossible()) {
    return undefined;
  }

  return async () => {
    if (!isUnchanged()) return false;
    if (forImage && tab.turns.executing === null && tab.turns.running === false) return true;
    if (!isPossible()) return false;

    const ended = Promise.withResolvers<boolean>();
    const timer = setTimeout(ended.resolve, TAB_STOP_TIMEOUT_MS, false);
    tab.onEvent = (type) => {
      const finished = session.ended.has(execution.engineTurnId ?? '');
      if (type === 'message.start') ended.resolve(false);
      else if (finished && (!forImage || (type === 'session.info' && tab.turns.running === false))) ended.resolve(true);
    };
    tab.setTurns(park(tab.turns));
    try {
      const options = { timeoutMs: TAB_STOP_TIMEOUT_MS };
      const { status } = await client.request('session.interrupt', { session_id: sessionId }, options);
      const stopped = status === 'interrupted' && (await ended.promise);
      return stopped && isUnchanged() && tab.turns.executing === null && !tab.view.get().backgroundPending;
    } catch {
      return false; // Refused, or unanswered: the turn may run on.
    } finally {
      clearTimeout(timer);
      tab.onEvent = null;
    }
  };
}
