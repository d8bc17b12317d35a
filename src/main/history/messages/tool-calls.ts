import { fileToolTarget } from '../../../shared/chat/file-tool-target.ts';
import { fieldsOf, jsonOf, textOf } from '../../../shared/record.ts';

interface ParsedToolCall {
  /** Empty when the call has none. */
  callId: string;
  name: string;
  args: string;
  displayTarget?: string;
}

/** The calls that an assistant row asked for; entries without a name are none. */
export function parseToolCalls(stored: string | null): ParsedToolCall[] {
  const calls = jsonOf(stored);
  return Array.isArray(calls) ? calls.flatMap(parseToolCall) : [];
}

function parseToolCall(entry: unknown): ParsedToolCall[] {
  const call = fieldsOf(entry);
  const asked = fieldsOf(call.function);
  const name = textOf(asked.name);
  if (name === '') return [];
  const written = textOf(asked.arguments);
  const args = jsonOf(written);
  const displayTarget = fileToolTarget(name, args);
  return [
    {
      callId: textOf(call.call_id) || textOf(call.id),
      name,
      args: args === undefined ? written : JSON.stringify(args, null, 2),
      ...(displayTarget && { displayTarget }),
    },
  ];
}
