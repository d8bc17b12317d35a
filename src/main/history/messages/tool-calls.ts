import { fileToolTarget } from '../../../shared/file-tool-target.ts';
import { fields, parseJson } from '../json.ts';

export interface ParsedToolCall {
  /** Empty when the call has none. */
  callId: string;
  name: string;
  args: string;
  displayTarget?: string;
}

/** The calls that an assistant row asked for; entries without a name are none. */
export function parseToolCalls(text: string | null): ParsedToolCall[] {
  const calls = text ? parseJson(text) : undefined;
  return Array.isArray(calls) ? calls.flatMap(parseToolCall) : [];
}

function parseToolCall(entry: unknown): ParsedToolCall[] {
  const call = fields(entry);
  const { name, arguments: raw } = fields(call.function);
  if (typeof name !== 'string' || name === '') return [];
  const id = [call.call_id, call.id].find((it) => typeof it === 'string' && it !== '');
  const text = typeof raw === 'string' ? raw : '';
  const args = parseJson(text);
  const displayTarget = fileToolTarget(name, args);
  return [
    {
      callId: typeof id === 'string' ? id : '',
      name,
      args: args === undefined ? text : JSON.stringify(args, null, 2),
      ...(displayTarget && { displayTarget }),
    },
  ];
}
