/*
 * Joins one chat tab to its engine: a shared tab record, one connection and the helpers for side
 * questions, reconnecting and open requests are created together, and the returned methods mostly
 * pass them on to functions of neighbouring modules. Engine events enter through the connection,
 * and the page's values through `update`, which compares them with the previous ones and drops
 * state that no longer applies. The tab is changed in place, while its turns are replaced as whole
 * records through `setTurns`. Code that waits must therefore check afterwards that what it started
 * with is still current.
 */
import { DASHBOARD_ERROR, type DashboardNotification } from '../../../shared/dashboard/protocol.ts';
import { DashboardRequestTimeoutError } from '../../../shared/dashboard/socket.ts';
import { fieldsOf } from '../../../shared/record.ts';
import { markActiveTurnInterrupted } from '../rows/index.ts';
import { answerQuestion, skipPendingClarification } from './asking.ts';
import { endLooking, resolveDoubts } from './catch-up.ts';
import { type Connection, createConnection } from './connection.ts';
import { isSameConversation, named } from './conversation.ts';
import { leaveDeadLine, watchLine } from './dead-line.ts';
import { handleEngineEvent } from './events.ts';
import { endWork } from './lost-work.ts';
import { createOpenRequests } from './open-requests.ts';
import { comeBack, createReconnect, isAtRest, takeUp } from './reconnect.ts';
import { answerSecret } from './secrets.ts';
import { sendMessage } from './send.ts';
import { applyContextFolderToSession } from './session/context-folder.ts';
import { errorCode } from './session/errors.ts';
import { createBackgroundTasks } from './side/background.ts';
import { captureStopForClose, captureWithdrawal } from './side/precise-stop.ts';
import { execSlash } from './side/slash.ts';
import { prepareVoiceHistory } from './side/voice-history.ts';
import { interrupt } from './stopping.ts';
import { createTab, endOfBegunRows, NOTHING_ASKED, noteMissed, runtimeSession, type Tab } from './tab.ts';
import { keepBelow, NO_TURNS, notBegun, resumeQueue, stop } from './turns.ts';
import type { DashboardTransportActions, DashboardTransportOptions } from './types.ts';

interface Transport extends DashboardTransportActions {
  /** Takes the page's present values and acts on what changed. */
  update(options: DashboardTransportOptions): void;
  close(): void;
  /** The saved models have changed. */
  noteSavedModels(): void;
  subscribe(listener: () => void): () => void;
}

/** The connection of one chat tab to its engine. */
export function createTransport(initial: DashboardTransportOptions): Transport {
  const tab = createTab(initial);
  const background = createBackgroundTasks(tab);
  const reconnect = createReconnect(tab, background);
  const openRequests = createOpenRequests(tab);
  // The callbacks name `hear` and `connection`, which have no value until later statements have
  // run. They may therefore be called only after creation, not from within it.
  const connection: Connection = createConnection(tab, {
    onEvent(event: DashboardNotification) {
      // A side question outlives the runtime session in which it was asked.
      if (event.type === 'background.complete') void background.complete(fieldsOf(event.payload));
      else hear(event);
    },
    onLost: () => reconnect(connection),
  });

  const hear = (event: DashboardNotification) => handleEngineEvent(tab, connection, event);
  tab.hear = hear;
  watchLine(tab, connection);

  return {
    view: tab.view.get,
    subscribe: tab.view.subscribe,

    update(options) {
      // The old values are kept for the comparisons below, and the new ones are set first so that
      // everything called from here on reads them.
      const before = tab.options;
      const wasAway = tab.away;
      tab.options = options;
      tab.away = options.isOfOtherEngine?.() === true;
      const otherEngine = before.connectionMode !== options.connectionMode || before.profile !== options.profile;
      if (otherEngine) {
        connection.reset();
        background.forget();
        // A message may be waiting to know its way: the settings are read while the page already stands.
        if (tab.turns !== NO_TURNS) endWork(tab);
        if (tab.session.id !== null) forgetSession(tab);
      }
      // Both tests are needed. If the tab already holds "a" and the page's value goes from null to
      // "a", the page is only catching up, and the session must survive.
      if (before.ostrelSessionId !== options.ostrelSessionId && options.ostrelSessionId !== tab.conversation.storedId) {
        forgetSession(tab);
        tab.setConversation(named(options.ostrelSessionId));
      }
      // Only the change from another engine's conversation back to this one's goes on from here;
      // an ordinary render stops.
      if (!wasAway || tab.away) return;
      openRequests.recall();
      void comeBack(tab, connection);
    },

    reset() {
      // A fresh object marks the break: work that kept the old one, such as `showTurnCause`, finds
      // after its wait that the two differ and discards its result.
      tab.identity = {};
      connection.reset();
      background.forget();
      forgetSession(tab);
      tab.setTurns(NO_TURNS);
      tab.looks = null;
      endLooking(tab);
      tab.options.setToolProgress(null);
    },

    close() {
      tab.identity = {};
      connection.drop();
    },

    noteSavedModels() {
      tab.savedModels = {};
    },

    // The name in the body is the imported function, not this property, so nothing calls itself
    // here or in the like-named methods below.
    sendMessage: (text, attachments = [], queued = false, directModelPrompt = false) =>
      sendMessage(tab, connection, { text, attachments, queued, directModelPrompt }),

    answerQuestion: (requestId, answer) => answerQuestion(tab, connection, requestId, answer),
    answerSecret: (requestId, value) => answerSecret(tab, connection, requestId, value),

    async abort() {
      // This must come before `stop`, which empties both lists that `notBegun` reads. With A
      // executing, B waiting and C preparing, B and C are marked interrupted here; `stop` then
      // leaves A executing and moves B and C to `cancelled`.
      for (const turn of notBegun(tab.turns)) {
        turn.status = 'interrupted';
        tab.options.transcript.update((rows) => markActiveTurnInterrupted(rows, turn));
      }
      tab.setTurns(stop(tab.turns));
      await interrupt(tab, connection);
    },

    async redirect(text) {
      const { client } = connection;
      const { id } = tab.session;
      // With a message still waiting or being prepared, nothing is steered, and the caller hears
      // "unsupported" without a request being made.
      const steerable = tab.options.enabled && id !== null && notBegun(tab.turns).length === 0;
      if (!steerable || !client?.connected) return 'unsupported';
      try {
        const { status } = await client.request('session.steer', { session_id: id, text });
        // A far engine's text appears when it is whole, and what it said up to here is told by the store alone.
        if (tab.options.connectionMode !== 'local') noteMissed(tab);
        if (status === 'rejected') return 'unsupported';
        // Only the two known outcomes pass through. Any other status becomes "unknown", which is
        // kept apart from the plain refusal above.
        return status === 'redirected' || status === 'queued' ? status : 'unknown';
      } catch (error) {
        // The client captured before the request is handed over, because the connection may hold
        // another one by now. A timeout doesn't tell whether the engine took the text.
        if (error instanceof DashboardRequestTimeoutError) void leaveDeadLine(connection, client);
        return errorCode(error) === DASHBOARD_ERROR.steeringUnsupported ? 'unsupported' : 'unknown';
      }
    },

    execSlash: (command, sys) => execSlash(tab, connection, command, sys),
    runBackground: (question) => background.run(connection, question),
    captureStopForClose() {
      // Must be called as a method of the transport, since it reads `this.abort`. `abort` itself
      // uses no `this`, so it can be handed over bare.
      return captureWithdrawal(tab, connection, this.abort) ?? captureStopForClose(tab, connection);
    },
    captureImageInterrupt: () => captureStopForClose(tab, connection, true),
    prepareVoiceHistory: (expectedId) => prepareVoiceHistory(tab, connection, expectedId),

    isInPlaceOf: (storedId) => isSameConversation(tab.conversation, storedId),

    executingTurn: () => tab.turns.executing?.turn ?? null,
    endOfBegunRows: () => endOfBegunRows(tab.options.transcript.rows(), tab.turns),
    keepBelow: (turn) => tab.setTurns(keepBelow(tab.turns, turn)),
    catchUp(hasNews = false) {
      if (hasNews) noteMissed(tab);
      return resolveDoubts(tab);
    },
    endLooking: () => endLooking(tab),
    isAtRest: () => isAtRest(tab, connection),
    async takeUp(onlyIfAsked = false) {
      // Runs beside the rest and isn't awaited, so it starts even when the next line returns
      // early.
      void background.fetchLeft();
      if (onlyIfAsked && !(await openRequests.hasLeft())) return;
      const isUnknown = tab.session.id === null;
      // Started but not yet awaited: if its synchronous part brings a session id, the open
      // requests are recalled at once instead of after the promise settles.
      const followed = takeUp(tab, connection, background);
      if (isUnknown && tab.session.id !== null) openRequests.recall();
      await followed;
    },

    resumeQueue: () => tab.setTurns(resumeQueue(tab.turns)),

    skipPendingClarification: () => skipPendingClarification(tab, connection),

    async getCommandCatalog(allowStart = true) {
      if (!tab.options.enabled) throw new Error('dashboard transport disabled');
      const client = allowStart ? await connection.ensure() : connection.client;
      return client?.connected ? client.request('commands.catalog', {}) : undefined;
    },

    async switchContextFolder(folder) {
      const { session, options } = tab;
      const { client } = connection;
      // Clearing the folder is purely local: it takes effect here, and the next line returns
      // without asking the engine.
      if (folder === null) session.contextFolder = null;
      // Without a session the folder is bound with the next message.
      if (folder === null || !options.enabled || !client?.connected || session.id === null) return { ok: true };
      const result = await applyContextFolderToSession(client, session.id, folder);
      // During the request the connection or the session may have been replaced. The folder is
      // then not noted on the old session, though the caller still gets the result.
      if (result.ok && client === connection.client && session === tab.session) session.contextFolder = folder;
      return result;
    },
  };
}

function forgetSession(tab: Tab): void {
  // Replaced, not emptied, so that code holding the old session can tell by comparing the objects.
  tab.session = runtimeSession();
  tab.unreceipted = null;
  // Only the stored id is carried over into the new conversation record, so the same chat can be
  // found again.
  tab.setConversation(named(tab.conversation.storedId));
  tab.setAsking(NOTHING_ASKED);
}
