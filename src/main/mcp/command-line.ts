import type { McpServerInput } from '../../shared/engine/mcp.ts';

/** As a shell takes a line apart: quotes hold a word together, and so does a backslash outside of a Windows path. */
const wordsOf = (line: string): string[] =>
  (line.match(/(?:"[^"]*"|'[^']*'|(?<!\b[a-z]:\S*)\\\s|\S)+/gi) ?? []).map((word) =>
    word.replace(/"([^"]*)"|'([^']*)'|\\(\s)/g, '$1$2$3'),
  );

/**
 * Instructions print how a server is started as one line, so that arguments may stand in the program's field: they come
 * before the others. A path can hold blanks itself: it ends where there is such a file, or else before the first option.
 */
export function withArguments(input: McpServerInput, isFile: (path: string) => boolean = () => false): McpServerInput {
  const { command = '', args = [] } = input;
  if (!/\s/.test(command) || isFile(command)) return input;
  if (!/^[^\s"']*[\\/]/.test(command)) {
    const [program, ...rest] = wordsOf(command);
    return { ...input, command: program, args: [...rest, ...args] };
  }
  const blanks = [...command.matchAll(/\s+/g)].map(({ index }) => index);
  const end = blanks.find((at) => isFile(command.slice(0, at))) ?? command.search(/\s+--?\w/);
  return end < 0
    ? input
    : { ...input, command: command.slice(0, end), args: [...wordsOf(command.slice(end)), ...args] };
}
