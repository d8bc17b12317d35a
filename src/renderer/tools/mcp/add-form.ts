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

/** `NAME=value`, whose value may stand in quotes, as in a shell. */
const PAIR = /^(.*?)\s*=\s*(?:(["'])(.*)\2|(.*))$/;

function pairOf(line: string): [name: string, value: string] {
  const [, name = '', , quoted, bare = line] = PAIR.exec(line) ?? [];
  return [name, quoted ?? bare];
}

/** Only the fields of the chosen transport. A line without "=" gets no name, so that the check refuses it. */
export function inputOf({ type, name, url, auth, command, argsText, envText }: typeof EMPTY_ADD_FORM): McpServerInput {
  if (type === 'http') return { type, name: name.trim(), url: url.trim(), auth: auth.trim() };
  const pairs = linesOf(envText).map(pairOf);
  return { type, name: name.trim(), command: command.trim(), args: linesOf(argsText), env: Object.fromEntries(pairs) };
}
