import type { LegacyAnswer, LegacyHistoryEntry, LegacyUsage } from '../../../../shared/chat/legacy-road.ts';
import { QUESTION_TOOL } from '../../../../shared/chat/question.ts';
import type { ChatToolEvent } from '../../../../shared/chat/tool-event.ts';
import type { SessionModelOverride } from '../../../../shared/models/session-route.ts';
import { t } from '../../../i18n/index.ts';
import { createStore, withChanges } from '../../../store.ts';
import { all } from '../../../window-events.ts';
import {
  formatErrorMessage,
  isRelayTokenRefused,
  markActiveTurnFailed,
  noteTurnFailure,
  replaceRelayToken,
} from '../../failures/index.ts';
import {
  type ChatAttachment,
  type ChatTurn,
  dbItemsToChatMessages,
  endOfTurnRows,
  markActiveTurnInterrupted,
  markUnanswered,
  reconcileAfterDbRefresh,
} from '../../rows/index.ts';
import { readNewestItems } from '../history.ts';
import type { ChatUsage } from '../payloads/usage.ts';
import { addTurnUsage } from '../payloads/usage.ts';
import { applyDashboardStreamEvent, endStreaming } from '../reducer/apply.ts';
import { appendToolEvent } from '../reducer/tool-rows.ts';
import { errorMessage } from '../session/errors.ts';
import { dashboardSeedMessagesFromTranscript } from '../session/seed.ts';
import { unsentText } from '../submit/failure.ts';
import type { Rows, Transcript } from '../transcript.ts';
import type { RunActivity, Stop } from '../types.ts';
import { createRequests, type LegacyAsking, NOTHING_ASKED } from './requests.ts';

/** The line, or the gateway behind a proxy, went away under the request, which may have been carried out. */
const BROKEN_OFF =
  /^API error 50[24]\b|^API request failed\b.*\b(?:ECONNRESET|EPIPE|socket hang up|(?:read|write) E[A-Z]+)\b/;

/** Nobody was there to take the request. */
const NOT_CONNECTED = /^API request failed\b.*\b(?:connect|getaddrinfo) E[A-Z]+\b/;

interface LegacyRoadDeps {
  runId: string;
  activity: Pick<RunActivity, 'backgroundClosed'>;
  transcript: Transcript;
  /** How the chat stands now. */
  chat(): {
    profile: string;
    sessionId: string | null;
    contextFolder: string | null;
    modelOverride: SessionModelOverride | null;
    managedRelay: boolean;
  };
  setSessionId(id: string): void;
  setToolProgress(text: string | null): void;
  setUsage(change: (usage: ChatUsage | null) => ChatUsage): void;
  giveBack(text: string, attachments: readonly ChatAttachment[], turn: ChatTurn): void;
}

export interface LegacyView extends LegacyAsking {
  /** The turn that the main process carries for this tab. */
  turn: ChatTurn | null;
  /** A turn has gone this way, so the tab knows whether one runs. */
  activityKnown: boolean;
}

export type LegacyRoad = ReturnType<typeof createLegacyRoad>;

/** The page's end of the road on which the main process carries a turn: for engines whose dashboard can't. */
export function createLegacyRoad(deps: LegacyRoadDeps) {
  const { runId, transcript } = deps;
  const view = createStore<LegacyView>({ ...NOTHING_ASKED, turn: null, activityKnown: false });
  const show = (changes: Partial<LegacyView>) => view.update((before) => withChanges(before, changes));

  /**
   * What the main process tells of a turn that fails on its way, before it answers the request; the organisation is the one
   * that was to pay. Of a turn that never set out it tells nothing.
   */
  let failedOnWay: { turn: ChatTurn | null; orgId?: string; turnId?: string } | undefined;

  /** Changes the rows of the turn that is being carried; what stands beside it stays below. */
  function write(change: (rows: Rows, turn: ChatTurn) => Rows): void {
    const { turn } = view.get();
    if (!turn) return;
    transcript.stream((rows) => {
      const end = endOfTurnRows(rows, turn);
      return [...change(rows.slice(0, end), turn), ...rows.slice(end)];
    });
  }

  const stream = (type: string, payload: object) =>
    write(
      (messages, activeTurn) =>
        applyDashboardStreamEvent({ messages, reasoningSegmentClosed: false }, { type, payload }, { activeTurn })
          .messages,
    );

  function takeTool(event: ChatToolEvent): void {
    if (event.name !== QUESTION_TOOL) write((rows, turn) => appendToolEvent(rows, event, Date.now(), turn.turnId));
    else requests.noteAskingStep(event.callId, event.status === 'running');
    if (event.status === 'running') return;
    deps.setToolProgress(null);
    requests.withdrawOverdue(event.callId);
  }

  function takeWords(type: string, text: string): void {
    stream(type, { text });
    requests.withdrawOverdue();
  }

  function takeUsage(usage: LegacyUsage): void {
    const { cost, cacheReadTokens, cacheWriteTokens } = usage;
    deps.setUsage((before) => ({
      ...addTurnUsage(before, { ...usage, contextTokens: usage.promptTokens || undefined }, transcript.rows(), false),
      ...(cost !== undefined && { cost: (before?.cost ?? 0) + cost }),
      ...(cacheReadTokens !== undefined && { cacheReadTokens, cacheWriteTokens }),
    }));
  }

  const requests = createRequests({
    transcript,
    asking: view.get,
    show,
    isUnattended: () => deps.activity.backgroundClosed,
    addQuestion: (question) => stream('clarify.request', question),
  });

  function leave(): void {
    requests.end();
    show({ turn: null });
  }

  function interrupt(turn: ChatTurn | null): void {
    if (!turn) return;
    turn.status = 'interrupted';
    transcript.update((rows) => markActiveTurnInterrupted(rows, turn));
    leave();
  }

  /** The stream tells less than the store: whole results, and the ids of calls. */
  async function complete(turn: ChatTurn, sessionId: string): Promise<void> {
    if (sessionId) deps.setSessionId(sessionId);
    turn.onImageInterjectionAccepted?.();
    write(endStreaming);
    const items = await readNewestItems(sessionId || null, deps.chat().profile);
    if (turn !== view.get().turn) return;
    write((rows) => {
      const known = reconcileAfterDbRefresh(rows, dbItemsToChatMessages(items));
      return items.length > 0 ? markUnanswered(known, turn) : known;
    });
    turn.status = 'completed';
  }

  function fail(turn: ChatTurn, text: string, attachments: readonly ChatAttachment[], failure: unknown): void {
    const { profile, sessionId, managedRelay } = deps.chat();
    const refused = failedOnWay?.turn !== turn || NOT_CONNECTED.test(errorMessage(failure));
    const outcomeUnknown = BROKEN_OFF.test(errorMessage(failure));
    const error = outcomeUnknown ? t('errors.connectionLost') : refused ? unsentText(failure) : errorMessage(failure);
    const orgId = failedOnWay?.turnId === turn.turnId && failedOnWay.orgId;
    const context = orgId ? { managedRelay: true, orgRequest: { orgId, isCurrent: () => true } } : { managedRelay };
    turn.status = 'failed';
    if (outcomeUnknown) turn.inDoubt = true;
    noteTurnFailure(error, context);
    transcript.update((rows) => markActiveTurnFailed(rows, error, turn, { ...context, outcomeUnknown }));
    const replaced =
      isRelayTokenRefused(error, context) && replaceRelayToken({ turn, profile, update: transcript.update });
    if (refused) deps.giveBack(text, attachments, turn);
    if (refused || sessionId === null) return;
    const record = (shown: string) =>
      window.ostrelAPI
        .recordSessionLocalError(
          sessionId,
          { userContent: text, error: shown, sentAt: turn.sentAt, outcomeUnknown },
          profile,
        )
        .catch(() => {}); // The failure is on the screen; its record is an extra.
    if (replaced) void replaced.then(record);
    else void record(outcomeUnknown ? t('errors.endUnheard') : formatErrorMessage(error, context));
  }

  /** Stopped before it had left, it stands in the field again and nowhere else; else in its conversation. */
  function settleStopped(
    turn: ChatTurn,
    { unsent, sessionId }: LegacyAnswer,
    ...message: [text: string, attachments: readonly ChatAttachment[]]
  ): void {
    const isOwn = (row: Rows[number]) => 'turnId' in row && row.turnId === turn.turnId;
    if (!transcript.rows().some(isOwn)) return; // The chat was cleared.
    const isNameless = deps.chat().sessionId === null && view.get().turn === null;
    if (sessionId && isNameless) deps.setSessionId(sessionId);
    if (!unsent) return;
    transcript.update((rows) => rows.filter((row) => !isOwn(row)));
    deps.giveBack(...message, turn);
  }

  return {
    view,

    /** Applies the events of this tab's run, until the returned function is called. */
    listen(): () => void {
      const api = window.ostrelAPI;
      const own =
        <T>(take: (value: T) => void) =>
        (eventRunId: string, value: T) => {
          if (eventRunId === runId && view.get().turn) take(value);
        };
      /** Of an answer, which shows that the engine has stored the question. */
      const answering = <T>(take: (value: T) => void) =>
        own((value: T) => {
          view.get().turn?.onBegun?.();
          take(value);
        });
      return all(
        api.onChatChunk(answering((text) => takeWords('message.delta', text))),
        api.onChatReasoningChunk(answering((text) => takeWords('reasoning.delta', text))),
        api.onChatSessionStarted(own(deps.setSessionId)),
        api.onChatToolProgress(own(deps.setToolProgress)),
        api.onChatToolEvent(answering(takeTool)),
        api.onChatUsage(own(takeUsage)),
        api.onChatError((eventRunId, _message, detail) => {
          if (eventRunId === runId) failedOnWay = { turn: view.get().turn, ...detail };
        }),
        api.onClarifyRequest(answering(requests.take)),
      );
    },

    /**
     * Carries a turn to its end. That end is taken from the request's answer: "chat-done" and "chat-error" name only
     * the run, and those of a stopped turn would end the next one.
     */
    async send(turn: ChatTurn, text: string, attachments: readonly ChatAttachment[]): Promise<void> {
      const { profile, sessionId, contextFolder, modelOverride } = deps.chat();
      const history = historyOf(transcript.rows(), turn);
      turn.sentAt = Date.now() / 1000;
      turn.onSent?.();
      show({ turn, activityKnown: true });
      try {
        const [resumed, folder, route] = [
          sessionId ?? undefined,
          contextFolder ?? undefined,
          modelOverride ?? undefined,
        ];
        const answer = await window.ostrelAPI.sendMessage(
          text,
          profile,
          resumed,
          history,
          attachments,
          folder,
          runId,
          route,
          turn.turnId,
        );
        if (turn === view.get().turn && !answer.unsent) await complete(turn, answer.sessionId);
        else settleStopped(turn, answer, text, attachments);
      } catch (error) {
        if (turn === view.get().turn) fail(turn, text, attachments, error);
      }
      if (turn === view.get().turn) leave();
    },

    requests,

    /** The turn ends for the user, whether the main process hears of it or not. */
    abort(): void {
      window.ostrelAPI.abortChat(runId).catch(() => {});
      interrupt(view.get().turn);
    },

    /** A stop for exactly the turn that is carried now; nothing when there is none. */
    captureStop(): Stop | undefined {
      const { turn } = view.get();
      if (!turn) return undefined;
      return async () => {
        if (turn !== view.get().turn) return false;
        const stopped = (await window.ostrelAPI.stopChatForTabClose(runId, turn.turnId)) === true;
        const isOwn = [turn, null].includes(view.get().turn);
        // Its request is answered a moment later, and then tells the user nothing new.
        if (stopped && isOwn) interrupt(view.get().turn);
        return stopped && isOwn;
      };
    },

    /** Nothing more of the turn concerns this tab. */
    forget: leave,
  };
}

function historyOf(rows: Rows, turn: ChatTurn): LegacyHistoryEntry[] {
  const said = dashboardSeedMessagesFromTranscript(rows, turn.userId);
  return said.map(({ role, content }) => ({ role: role === 'user' ? 'user' : 'agent', content }));
}
