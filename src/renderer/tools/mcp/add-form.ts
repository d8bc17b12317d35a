import type { McpServerInput } from '../../../shared/engine/mcp.ts';

export const EMPTY_ADD_FORM = {
  type: 'http' as McpServerInput['type'],
  name: '',
  url: '',
  command: '',
  argsText: '',
  envText: '',
  auth: '',
};

const linesOf = (text: string) =>
  text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);

/** Only the fields of the chosen transport. A line without "=" gets no name, so that the check refuses it. */
export function inputOf({ type, name, url, auth, command, argsText, envText }: typeof EMPTY_ADD_FORM): McpServerInput {
  if (type === 'http') return { type, name: name.trim(), url: url.trim(), auth: auth.trim() };
  const pairs = linesOf(envText).map((line) => /^(.*?)\s*=\s*(.*)$/.exec(line)?.slice(1) ?? ['', line]);
  return { type, name: name.trim(), command: command.trim(), args: linesOf(argsText), env: Object.fromEntries(pairs) };
}
