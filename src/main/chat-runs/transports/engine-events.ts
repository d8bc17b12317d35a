/*
 * Translates the engine's event objects for a chat turn into the callbacks that the transports
 * share. The command line and the private server feed their events to one hear function per turn,
 * which also tells them when the turn is over. Reading a question is separate, because the API
 * stream needs it as well.
 */
import type { LegacyQuestion } from '../../../shared/chat/legacy-road.ts';
import { type EngineEvent, engineToolEvent } from '../../../shared/chat/tool-event.ts';
import { textOf, textsOf } from '../../../shared/record.ts';
import { field } from '../../processes/index.ts';
import type { ChatStreamCallbacks } from '../turn.ts';

/**
 * Missing or unreadable counts become 0, so that NaN doesn't reach the page.
 */
export const countOf = (record: unknown, name: string) => Number(field(record, name)) || 0;

/**
 * Searched as a list, so a kind such as "toString" isn't found, as it would be among the inherited
 * names of an object.
 */
const KINDS = ['question', 'approval', 'sudo', 'secret'] as const;

/**
 * A known kind wins over the choices. Without one, "once" and "deny" in either order make an
 * approval; with "always" added the sorted text is "always,deny,once", and it is a plain question.
 */
export function questionOf(payload: unknown): LegacyQuestion {
  const text = (name: string) => textOf(field(payload, name));
  const choices = textsOf(field(payload, 'choices'));
  return {
    requestId: text('request_id'),
    kind: KINDS.find((kind) => kind === text('kind')) ?? (isLeave(choices) ? 'approval' : 'question'),
    question: text('question') || text('prompt') || text('command'),
    reason: text('description'),
    variable: text('env_var'),
    choices,
  };
}

/** By these alone an approval is known from engines that don't say what they ask. */
const isLeave = (choices: string[]) => choices.toSorted().join() === 'deny,once';

/** Passes on the events of one turn in the engine's own form. Answers the turn's end, once it has come. */
export function followEngineEvents(callbacks: ChatStreamCallbacks) {
  // Belongs to one turn, so a hear function must not be used for a second one.
  let streamed = false;

  return function hear(event: EngineEvent): { error?: string } | undefined {
    const { type, payload = {} } = event;
    const text = textOf(payload.text);
    const tool = engineToolEvent(event);
    if (tool) callbacks.onToolEvent(tool);
    if (type === 'tool.progress') callbacks.onToolProgress(textOf(payload.preview) || textOf(payload.name));
    if (type === 'reasoning.delta' && text) callbacks.onReasoningChunk(text);
    if (type === 'message.delta' && text) {
      streamed = true;
      callbacks.onChunk(text);
    }
    // The three answers differ: undefined lets the turn go on, an object with an error fails it,
    // and an empty object ends it well.
    if (type === 'error') return { error: textOf(payload.message) || 'The engine reported an error' };
    if (type !== 'message.complete') return undefined;

    if (payload.error || payload.status === 'error') {
      return { error: textOf(payload.error) || text || 'The engine reported an error' };
    }
    // The closing event can carry the whole text. It is passed on only if no piece came before, or
    // the answer would appear twice.
    if (!streamed && text) callbacks.onChunk(text);
    const { usage } = payload;
    if (usage) {
      const [promptTokens, completionTokens] = [countOf(usage, 'input'), countOf(usage, 'output')];
      callbacks.onUsage({ promptTokens, completionTokens, totalTokens: countOf(usage, 'total') });
    }
    return {};
  };
}
