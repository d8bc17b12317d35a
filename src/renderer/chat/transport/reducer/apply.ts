import { QUESTION_TOOL } from '../../../../shared/chat/question.ts';
import type { ChatToolEvent } from '../../../../shared/chat/tool-event.ts';
import type { DashboardNotification } from '../../../../shared/dashboard/protocol.ts';
import { fieldsOf } from '../../../../shared/record.ts';
import { type ChatTurn, closeToolObservations, withActiveAssistant } from '../../rows/index.ts';
import { readImageCountRecovery } from '../payloads/completion.ts';
import { type Payload, textFromPayload } from '../payloads/text.ts';
import type { Rows } from '../transcript.ts';
import { appendAssistantDelta, appendInterimAssistant, DONE, newBubble, parseInterimAssistant } from './assistant.ts';
import { appendClarifyRequest } from './clarify.ts';
import { completeAssistantBubbles, completeAssistantWithFinalText } from './completion.ts';
import {
  addCompletionReasoningFallback,
  appendReasoningDelta,
  appendReasoningSnapshot,
  thinkingTextFromPayload,
} from './reasoning.ts';
import { markToolCallRisk, parseToolOutputRisk } from './risk.ts';
import { subagentToolEventFromEngineEvent } from './subagents.ts';
import { toolEventFromEngineEvent } from './tool-events.ts';
import { appendToolEvent } from './tool-rows.ts';

export interface StreamState {
  messages: Rows;
  /** Something else stands after the latest reasoning, so the next one opens a row of its own. */
  reasoningSegmentClosed: boolean;
}

export interface StreamOptions {
  now?: number;
  /** The turn that the events belong to. Rows of other turns are left alone. */
  activeTurn?: ChatTurn | null;
  /** False: the answer appears only when it is complete. */
  renderAssistantDeltas?: boolean;
}

/**
 * The transcript after one event of the engine. Pure; rows that don't change keep their identity, and an event that
 * changes nothing gives back the very same state.
 */
export function applyDashboardStreamEvent(
  state: StreamState,
  event: DashboardNotification,
  { now = Date.now(), activeTurn, renderAssistantDeltas = true }: StreamOptions = {},
): StreamState {
  const rows = state.messages;
  const payload = fieldsOf(event.payload);
  const open = (messages: Rows) => next(state, messages, false);
  const closed = (messages: Rows) => next(state, messages, true);

  switch (event.type) {
    case 'message.start':
      return open(rows);
    case 'message.delta':
      if (!renderAssistantDeltas) return open(rows);
      return open(appendAssistantDelta(rows, textFromPayload(payload, 'text', 'delta'), activeTurn, now));
    case 'reasoning.delta':
      return open(appendReasoningDelta(rows, thinkingText(payload), state.reasoningSegmentClosed, now));
    case 'reasoning.available':
      return open(appendReasoningSnapshot(rows, thinkingText(payload), now));
    case 'tool.start':
    case 'tool.progress':
    case 'tool.complete':
    case 'subagent.start':
    case 'subagent.thinking':
    case 'subagent.tool':
    case 'subagent.complete': {
      const step = stepOf(event.type, payload);
      if (!step) return state;
      // The question has a row of its own.
      return closed(step.name === QUESTION_TOOL ? rows : appendToolEvent(rows, step, now, activeTurn?.turnId));
    }
    case 'review.summary': {
      const text = textFromPayload(payload, 'summary', 'text').trim();
      return text ? closed([...rows, newBubble(`review-${now}-${rows.length}`, text, activeTurn, DONE)]) : state;
    }
    case 'message.interim': {
      const interim = parseInterimAssistant(payload);
      if (!interim) return state;
      const isShown = interim.alreadyStreamed && renderAssistantDeltas;
      return closed(isShown ? rows : appendInterimAssistant(rows, interim.text, activeTurn, now));
    }
    case 'tool.output_risk': {
      const risk = parseToolOutputRisk(payload);
      return risk ? next(state, markToolCallRisk(rows, risk), state.reasoningSegmentClosed) : state;
    }
    case 'clarify.request':
      return closed(appendClarifyRequest(rows, payload));
    case 'message.complete':
      return open(complete(rows, payload, activeTurn, now));
    default:
      return state;
  }
}

/** What the event says of a step: the agent's own, or that of a task which it has handed out. */
export function stepOf(type: string, payload: Payload): ChatToolEvent | undefined {
  if (type.startsWith('subagent.')) return subagentToolEventFromEngineEvent(type, payload);
  return ['tool.start', 'tool.progress', 'tool.complete'].includes(type)
    ? toolEventFromEngineEvent(type, payload)
    : undefined;
}

function next(state: StreamState, messages: Rows, reasoningSegmentClosed: boolean): StreamState {
  if (messages === state.messages && reasoningSegmentClosed === state.reasoningSegmentClosed) return state;
  return { messages, reasoningSegmentClosed };
}

const thinkingText = (payload: Payload): string => thinkingTextFromPayload(payload, 'text', 'delta', 'reasoning');

/** Shows a turn as over whose end nobody heard. */
export function endStreaming(rows: Rows, turn: ChatTurn): Rows {
  return completeAssistantBubbles(closeToolObservations(rows, turn));
}

function complete(rows: Rows, payload: Payload, turn: ChatTurn | null | undefined, now: number): Rows {
  const text = textFromPayload(payload, 'text', 'rendered');
  const reasoned = addCompletionReasoningFallback(rows, text, thinkingTextFromPayload(payload, 'reasoning'), now);
  const observed = closeToolObservations(reasoned, turn);
  const completed = completeAssistantWithFinalText(observed, text, turn, now, payload.response_previewed === true);
  const imageCountRecovery = readImageCountRecovery(payload);
  if (!imageCountRecovery || turn?.status !== 'running') return completed;
  // The user can do something about it, which the answer's row offers.
  return withActiveAssistant(completed, turn, 'failed', { imageCountRecovery, imageCountGuidance: text });
}
