/*
 * Sorts the engine's events and applies each to the tab: its turns, session, conversation,
 * transcript rows or the page's callbacks. Events for another session or ahead of a receipt are
 * set aside; the rest go to the handler for their type, or else into the transcript. A turn opened
 * by "message.start" ends with "message.complete", with certain errors, or when "session.info"
 * reports an idle engine. The handlers leave notes for one another in `tab.session`, so the order
 * of events matters: an error kept there is what a later idle report fails the turn with.
 */
import { QUESTION_TOOL } from '../../../shared/chat/question.ts';
import type { DashboardNotification, DashboardRouteEvidence } from '../../../shared/dashboard/protocol.ts';
import { fieldsOf, isRecord } from '../../../shared/record.ts';
import { describeAttachmentError, isAttachmentContextLimitError } from '../failures/index.ts';
import { askApproval, askQuestion, expireQuestion, SPOKEN, withdrawOverdue } from './asking.ts';
import { confirmBoxSettings, endBoxRequest } from './box-request.ts';
import { catchUp } from './catch-up.ts';
import { withdrawQuestions } from './close-question.ts';
import { completeTurn } from './completion.ts';
import type { Connection } from './connection.ts';
import { continuedAs } from './conversation.ts';
import { movePictures } from './held-pictures.ts';
import { doubtTurn, endWork } from './lost-work.ts';
import { clearNotice, showGoal, showNotice } from './notices.ts';
import { moaProgressText } from './payloads/moa.ts';
import { parseSessionTitle } from './payloads/notices.ts';
import { parseAgentStatus } from './payloads/status.ts';
import { type Payload, trimmedText } from './payloads/text.ts';
import { applyDashboardStreamEvent, endStreaming, stepOf } from './reducer/apply.ts';
import { takeToolEvent } from './reducer/tool-rows.ts';
import { askSecret } from './secrets.ts';
import { engineTurn, noteMissed, reportRunning, type Tab } from './tab.ts';
import { hasEndedUnheard, start } from './turns.ts';

/** Acts on one event of the engine. */
export function handleEngineEvent(tab: Tab, connection: Connection, event: DashboardNotification): void {
  const { type, session_id: sessionId } = event;
  const payload = fieldsOf(event.payload);
  // The first branch that fits takes the event. A reclaim goes first because `reclaim` compares
  // the id itself, and the payload's id wins over the event's. An event that names another session
  // is kept in `tab.early` while there is such a list, and is dropped otherwise; one that names no
  // session passes for the tab's own.
  if (type === 'session.reclaimed') reclaim(tab, payload.session_id ?? sessionId);
  else if (sessionId !== undefined && sessionId !== tab.session.id) tab.early?.push(event);
  else if (tab.session.id === null && type.startsWith('message.')) return;
  else if (tab.unreceipted && sessionId === tab.unreceipted.sessionId) tab.unreceipted.events.push(event);
  else {
    if (HANDLERS[type]) HANDLERS[type](tab, payload, connection, type);
    else stream(tab, event);
    // Comes after the handler, so it sees the state that the event has left. Events that were set
    // aside reach neither this nor `tab.onEvent`.
    withdrawOverdue(tab, type, payload);
    tab.onEvent?.(type);
  }
}

type Handler = (tab: Tab, payload: Payload, connection: Connection, type: string) => void;

/** All other events are rows of the transcript. */
const HANDLERS: Partial<Record<string, Handler>> = {
  'session.info': takeSessionInfo,
  'message.start': startTurn,
  'message.complete'(tab, payload, connection) {
    const turn = completeTurn(tab, payload);
    // A completion that finds no turn, or leaves it running, settles nothing for a box request.
    if (!turn || turn.status === 'running') return;
    endBoxRequest(
      tab,
      turn,
      turn.status === 'failed' ? trimmedText(payload, 'error') || trimmedText(payload, 'text') : undefined,
    );
    confirmBoxSettings(tab, connection.server);
  },
  error: takeError,
  'clarify.request'(tab, payload, connection, type) {
    // A type with a handler isn't streamed by `handleEngineEvent`, so the transcript gets this
    // event only through this call, before the question is asked.
    stream(tab, { type, payload });
    askQuestion(tab, connection, payload);
  },
  'clarify.expire': expireQuestion,
  'approval.request': (tab, payload, connection) => askApproval(tab, connection, payload),
  'sudo.request': askSecret,
  'secret.request': askSecret,
  'status.update'(tab, payload) {
    // Goals come under the same event type and have to be taken out before the rest is parsed as
    // agent status.
    if (payload.kind === 'goal') return showGoal(tab, payload);
    const status = parseAgentStatus(payload);
    if (status) tab.options.onAgentStatus?.(status);
  },
  'moa.progress': showMoaProgress,
  'moa.phase': showMoaProgress,
  'moa.aggregating': showMoaProgress,
  'session.title'(tab, payload) {
    const title = parseSessionTitle(payload);
    if (title !== undefined) tab.options.onAgentTitle?.(title);
  },
  'notification.show': (_tab, payload) => showNotice(payload),
  'notification.clear': (_tab, payload) => clearNotice(payload),
};

function showMoaProgress(tab: Tab, payload: Payload, _connection: Connection, type: string): void {
  // Without a text the progress shown before stays as it is.
  const text = moaProgressText(type, payload);
  if (text !== undefined) tab.options.setToolProgress(text);
}

function startTurn(tab: Tab, payload: Payload): void {
  const turnId = trimmedText(payload, 'turn_id') || undefined;
  // A late start for a turn that is known to have ended must not open it again. A start without an
  // id can't be checked this way.
  if (turnId !== undefined && tab.session.ended.has(turnId)) return;
  // The earlier turn is dealt with before `start` puts the new one in `tab.turns`.
  if (hasEndedUnheard(tab.turns, turnId)) {
    doubtTurn(tab);
    withdrawQuestions(tab); // "Approve" would allow what this one asks.
  }
  tab.setTurns(start(tab.turns, turnId, () => engineTurn(tab)));
  // Nothing of the previous turn may carry over: a `lastError` left standing would fail this turn
  // at the next idle report.
  tab.session.reasoningSegmentClosed = false;
  tab.session.lastError = undefined;
  tab.session.unexplained = undefined;
}

/** Some errors end a turn, which is seen once the engine is idle. One with too many references ends without that. */
function takeError(tab: Tab, payload: Payload): void {
  const message = trimmedText(payload, 'message');
  // With no running turn the error isn't kept, so a later turn can't be failed with it.
  if (tab.turns.executing?.turn.status !== 'running') return;
  if (isAttachmentContextLimitError(message)) failWithoutEnd(tab, describeAttachmentError(message) ?? message);
  else tab.session.lastError = message;
}

function failWithoutEnd(tab: Tab, error: string): void {
  // Taken before `completeTurn`, after which `executing` may no longer hold it.
  const turn = tab.turns.executing?.turn;
  completeTurn(tab, { status: 'error', error });
  if (turn) endBoxRequest(tab, turn, error);
}

/**
 * Also gets what `resumedSessionInfo` makes of a resume. Ids, route and model are taken whether or
 * not the engine works; the steps after that need a boolean `running`, and those that clear up run
 * only when it is false.
 */
function takeSessionInfo(tab: Tab, info: Payload, connection: Connection): void {
  const storedId = trimmedText(info, 'stored_session_id');
  if (storedId !== '') {
    // Needs the old id, so it is called before `continuedAs` replaces it. Going from "a" to "b"
    // leaves `storedId` "b" and adds "a" to `earlierIds`.
    void movePictures(tab, tab.conversation.storedId, storedId);
    tab.setConversation(continuedAs(tab.conversation, storedId));
  }
  if (tab.session.pin && isRecord(info.route)) tab.session.reportedRoute = info as DashboardRouteEvidence;
  const { provider, model, base_url, mcp_servers } = info;
  // Read before `tab.session.info` is overwritten, or the comparison below would never find a
  // change.
  const known = JSON.stringify(tab.session.info?.mcp_servers);
  if (model) tab.session.info = { provider, model, base_url, mcp_servers };
  // Tool servers connect while the answer is written, or after it.
  if (model && JSON.stringify(mcp_servers) !== known) confirmBoxSettings(tab, connection.server);
  // An info that doesn't say whether the engine works mustn't be taken for an idle one.
  if (typeof info.running !== 'boolean') return;
  const { executing } = tab.turns;
  const { lastError } = tab.session;
  // Runs before `reportRunning`, so that the turn ends with the error that was kept and not as one
  // given up without a word.
  if (!info.running && executing?.started && !executing.torn && lastError) failWithoutEnd(tab, lastError);
  // Read anew, since the line above may have ended the turn. If it is still here and gone after
  // `reportRunning`, it ended unexplained.
  const turn = tab.turns.executing?.turn;
  reportRunning(tab, info.running);
  if (info.running) return;
  tab.options.setToolProgress(null);
  // The engine gave it up without a word.
  if (turn && !tab.turns.executing) {
    tab.updateBegunRows((rows) => endStreaming(rows, turn));
    // Stays until the next `message.start` clears it.
    tab.session.unexplained = turn;
  }
  if (tab.turns.unsure.length > 0) noteMissed(tab);
  void catchUp(tab);
}

/** Another client has the session now, and hears its events in place of this tab. */
function reclaim(tab: Tab, sessionId: unknown): void {
  // A reclaim of some other session, or one that comes while the tab has none, changes nothing.
  if (tab.session.id === null || sessionId !== tab.session.id) return;
  tab.session.reclaimed = true;
  noteMissed(tab);
  endWork(tab);
}

/** Writes what the engine streams into the transcript. */
function stream(tab: Tab, event: DashboardNotification): void {
  const { turns, session, options } = tab;
  const turn = turns.executing?.turn ?? null;
  // Types outside `SPOKEN` get through even without a running turn.
  if (session.id === null || (turn?.status !== 'running' && SPOKEN.includes(event.type))) return; // wanted by nobody after a stop
  const step = stepOf(event.type, fieldsOf(event.payload));
  if (step) {
    // Set for the question tool as well, though that writes no row here.
    session.reasoningSegmentClosed = true;
    // The question has a row of its own.
    if (step.name !== QUESTION_TOOL) {
      tab.writeBegunRows((rows, end) => takeToolEvent(rows, step, Date.now(), turn?.turnId, end));
    }
    return;
  }
  tab.updateBegunRows((messages) => {
    // The flag goes into the reducer and its new value is stored below, so the next event
    // continues from there.
    const { reasoningSegmentClosed } = session;
    const next = applyDashboardStreamEvent({ messages, reasoningSegmentClosed }, event, {
      activeTurn: turn,
      // Text from far engines appears when it is whole.
      renderAssistantDeltas: options.connectionMode === 'local',
    });
    session.reasoningSegmentClosed = next.reasoningSegmentClosed;
    return next.messages;
  });
}
