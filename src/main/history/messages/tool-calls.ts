import { fileToolTarget } from '../../../shared/chat/file-tool-target.ts';
import { fields, parseJson, text } from '../json.ts';

export interface ParsedToolCall {
  /** Empty when the call has none. */
  callId: string;
  name: string;
  args: string;
  displayTarget?: string;
}

/** The calls that an assistant row asked for; entries without a name are none. */
export function parseToolCalls(stored: string | null): ParsedToolCall[] {
  const calls = parseJson(stored);
  return Array.isArray(calls) ? calls.flatMap(parseToolCall) : [];
}

function parseToolCall(entry: unknown): ParsedToolCall[] {
  const call = fields(entry);
  const asked = fields(call.function);
  const name = text(asked.name);
  if (name === '') return [];
  const written = text(asked.arguments);
  const args = parseJson(written);
  const displayTarget = fileToolTarget(name, args);
  return [
    {
      callId: text(call.call_id) || text(call.id),
      name,
      args: args === undefined ? written : JSON.stringify(args, null, 2),
      ...(displayTarget && { displayTarget }),
    },
  ];
}
