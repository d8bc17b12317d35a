import type { LegacyQuestion } from '../../../shared/chat/legacy-road.ts';
import { type EngineEvent, engineToolEvent, stringValue } from '../../../shared/chat/tool-event.ts';
import { field } from '../../processes/index.ts';
import type { ChatStreamCallbacks } from '../turn.ts';

export const countOf = (record: unknown, name: string) => Number(field(record, name)) || 0;

export function questionOf(payload: unknown): LegacyQuestion {
  const choices = field(payload, 'choices');
  return {
    requestId: stringValue(field(payload, 'request_id')),
    question: stringValue(field(payload, 'question')),
    choices: Array.isArray(choices) ? choices.filter((choice) => typeof choice === 'string') : [],
  };
}

/** Passes on the events of one turn in the engine's own form. Answers the turn's end, once it has come. */
export function followEngineEvents(callbacks: ChatStreamCallbacks) {
  let streamed = false;

  return function hear(event: EngineEvent): { error?: string } | undefined {
    const { type, payload = {} } = event;
    const text = stringValue(payload.text);
    const tool = engineToolEvent(event);
    if (tool) callbacks.onToolEvent(tool);
    if (type === 'tool.progress') callbacks.onToolProgress(stringValue(payload.preview) || stringValue(payload.name));
    if (type === 'reasoning.delta' && text) callbacks.onReasoningChunk(text);
    if (type === 'message.delta' && text) {
      streamed = true;
      callbacks.onChunk(text);
    }
    if (type === 'error') return { error: stringValue(payload.message) || 'The engine reported an error' };
    if (type !== 'message.complete') return undefined;

    if (payload.error || payload.status === 'error') {
      return { error: stringValue(payload.error) || text || 'The engine reported an error' };
    }
    if (!streamed && text) callbacks.onChunk(text);
    const { usage } = payload;
    if (usage) {
      const [promptTokens, completionTokens] = [countOf(usage, 'input'), countOf(usage, 'output')];
      callbacks.onUsage({ promptTokens, completionTokens, totalTokens: countOf(usage, 'total') });
    }
    return {};
  };
}
