import { pause } from '../../pause.ts';
import { isAssistantError, withoutNoReply } from '../rows/index.ts';
import { endLooking, hasDoubts, resolveDoubts } from './catch-up.ts';
import type { Connection } from './connection.ts';
import { untilLineIsBack } from './far-line.ts';
import { endWaiting, endWork } from './lost-work.ts';
import type { BackgroundTasks } from './side/background.ts';
import { engineTurn, runtimeSession, type Tab } from './tab.ts';
import { replacePassing } from './turn-failure.ts';
import { disconnect, hasWork, isQuiet, start } from './turns.ts';
import { takeUnreceipted } from './unreceipted.ts';

/** A connection that doesn't hold this long isn't made anew by itself: an engine that drops it would be called for ever. */
const HOLDS_MS = 10_000;
/** After a lost connection the store is looked at after these pauses, for what came all the same. */
export const LOOK_AFTER_MS = [0, 1000, 3000, 10_000, 30_000, 60_000];
/** Stands for the id of a runtime session that only the earlier page knew. The first connection finds the session. */
const DIED_WITH_PAGE = 'died-with-page';

/** What a tab does when its connection is lost: the engine works on, so it connects once more and follows that work. */
export function createReconnect(tab: Tab, background: BackgroundTasks): (connection: Connection) => void {
  let madeAnewAt = Number.NEGATIVE_INFINITY;

  return (connection) => {
    takeUnreceipted(tab, connection);
    endWaiting(tab);
    tab.setTurns(disconnect(tab.turns));

    const inTurn = tab.turns.executing?.turn.status === 'running';
    const follows = (inTurn || background.hasPending()) && performance.now() - madeAnewAt >= HOLDS_MS;
    if (follows) madeAnewAt = performance.now();
    if (follows) void follow(tab, connection, background);
    else void giveUp(tab, connection, background);
  };
}

/**
 * Goes on with what the engine was at when an earlier page died. To this one that is a turn whose connection was lost.
 */
export async function takeUp(tab: Tab, connection: Connection, background: BackgroundTasks): Promise<void> {
  const { identity, options } = tab;
  const last = options.transcript.rows().at(-1);
  // After a failure only messages had waited, and they are given back.
  if (tab.session.id !== null || !last || isAssistantError(last)) return;
  options.transcript.update((rows) => rows.map(withoutNoReply));
  tab.session = runtimeSession(DIED_WITH_PAGE);
  tab.setTurns(disconnect(start(tab.turns, undefined, () => engineTurn(tab))));
  // For another model the engine's server could be started anew, which would end the turn.
  await options.whenRouteKnown;
  if (identity !== tab.identity) return;
  tab.session.keepsStoredRoute = !tab.options.sessionRoutePinned;
  await follow(tab, connection, background);
}

/** The resumed session says whether it still works; its events, or the store, then end the turn. */
async function follow(tab: Tab, connection: Connection, background: BackgroundTasks): Promise<void> {
  const { identity } = tab;
  const turn = tab.turns.executing?.turn;
  await connection.ensure('follow').catch(() => {}); // Then the engine has said nothing, which is seen below.
  const unheard = tab.turns.running === null && tab.turns.executing?.turn === turn;
  if (identity !== tab.identity) return;
  if (unheard) return giveUp(tab, connection, background);
  void lookAgain(tab);
  await background.recover(connection.server);
}

async function giveUp(tab: Tab, connection: Connection, background: BackgroundTasks): Promise<void> {
  const { identity } = tab;
  tab.looks = {}; // They begin once the line is back.
  endWork(tab);
  void background.recover(null);
  if (tab.options.connectionMode !== 'local') {
    // A line may be gone for long. Once it is back the session is followed again: its turn may still be running.
    const isBack = await untilLineIsBack(tab, () => identity === tab.identity && hasDoubts(tab));
    if (isBack) await connection.ensure('follow').catch(() => {}); // Then the store is all there is.
  }
  await lookAgain(tab);
}

/** The conversation's engine is connected again. What was under way there may still be, or has ended unheard. */
export async function comeBack(tab: Tab, connection: Connection): Promise<void> {
  replacePassing(tab, 'otherEngine');
  if (!hasDoubts(tab)) return;
  // A turn that still runs is followed from now on. Without a model of its own, the chat may still have the other
  // engine's, for which this one's server could be started anew.
  if (tab.options.sessionRoutePinned) void isAtRest(tab, connection);
  await lookAgain(tab);
}

/** The store may come to know later how a turn ended. While the engine works on, that is still to come. */
async function lookAgain(tab: Tab): Promise<void> {
  const { identity } = tab;
  const looks = {};
  tab.looks = looks;
  for (let round = 0; round < LOOK_AFTER_MS.length || (hasWork(tab.turns) && hasDoubts(tab)); round++) {
    await pause(LOOK_AFTER_MS[round] ?? LOOK_AFTER_MS.at(-1) ?? 0);
    if (identity !== tab.identity || looks !== tab.looks) return;
    await resolveDoubts(tab);
  }
  tab.looks = null;
  endLooking(tab);
}

/** Whether the engine provably does nothing for this conversation. If it hasn't said so, the conversation is resumed. */
export async function isAtRest(tab: Tab, connection: Connection): Promise<boolean> {
  const { identity, options } = tab;
  if (!isQuiet(tab.turns) || tab.unreceipted) return false;
  if (tab.turns.running === null && options.enabled) {
    await options.whenRouteKnown;
    if (identity !== tab.identity) return false;
    const isUnknown = tab.session.id === null && tab.conversation.storedId !== null;
    if (isUnknown) {
      // A connection that is made for a session resumes it.
      connection.drop();
      tab.session = { ...runtimeSession(DIED_WITH_PAGE), keepsStoredRoute: !tab.options.sessionRoutePinned };
    }
    await connection.ensure('follow').catch(() => {}); // Seen below.
    if (isUnknown && tab.session.id === DIED_WITH_PAGE) tab.session = runtimeSession();
  }
  if (identity !== tab.identity || !isQuiet(tab.turns)) return false;
  // An engine of this machine that can't be reached isn't there.
  return connection.client || !options.enabled ? tab.turns.running !== true : options.connectionMode === 'local';
}
