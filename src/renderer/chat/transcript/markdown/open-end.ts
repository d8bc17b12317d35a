import { CODE } from './stand-ins.ts';

const OPEN_LINK = /!?\[([^[\]]*)\]\([^\s()]*(?:\([^\s()]*\)[^\s()]*)*(?:\([^\s()]*|\s+(?:"[^"]*"?)?)?$/;
const OPEN_CODE = /(?<!`)(`+)(?!`)([^`]*)`*$/;
/** Neither a power's, as in `2 ** 3`, nor a pattern's. */
const BOLD_MARK = /(?<!\w)\*\*(?![\s/])|(?<=[^\s/])\*\*(?!\w)/g;
/** May yet become a list or a table; till then, the reader would make a heading of what stands above. */
const BEGUN_LINE = /^[\s>]*(?:-+|=+|[*+])\s*$/;
const LONGEST_LINE = 2000;

/** Lines that are still being written, without the signs that tell nothing until they are complete. */
export function withoutOpenEnd(lines: readonly string[]): string[] {
  const written = lines.at(-1)?.trim() === '' ? lines.slice(0, -1) : lines;
  const rows = written.length - 1 - written.findLastIndex((line) => !/^\s*\|/.test(line));
  // The head of a table is one once the line below it stands.
  if (rows === 1 || (rows === 2 && /^[\s|:-]*$/.test(written.at(-1) ?? ''))) return written.slice(0, -rows);
  const last = lines.at(-1) ?? '';
  return [...lines.slice(0, -1), BEGUN_LINE.test(last) ? '' : closed(last)];
}

/** The line with an end for the link, the code and the bold words that were begun in it. */
function closed(written: string): string {
  if (written.length > LONGEST_LINE) return written;
  let line = written.replace(OPEN_LINK, '$1');
  const [, run, code] = OPEN_CODE.exec(line.replace(CODE, '')) ?? [];
  if (run) line = line.replace(/`*$/, '') + (code ? run : '');
  if ((line.replace(CODE, '').match(BOLD_MARK)?.length ?? 0) % 2 === 0) return line;
  const words = line.replace(/[\\*]+$/, '').trimEnd();
  return line.endsWith('**') ? words : `${words}**`;
}
