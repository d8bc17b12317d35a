import { lineNumber, YamlFault } from './fault.ts';
import { lineEnd, lineStart } from './lines.ts';

const QUOTED = String.raw`"(?:[^"\\]|\\[^])*"|'(?:[^']|'')*'`;
const ONE_LINE_KEY = String.raw`(?:"(?:[^"\\\n]|\\.)*"|'(?:[^'\n]|'')*'|[^\s"'[{#|>](?:[^\n#]|(?<=\S)#)*?)[ \t]*:(?=\s|$)`;
/** What stands before a line's value: indentation, dashes, a key, anchor and tag. */
const LEAD = new RegExp(String.raw`([ \t]*)((?:[-?:](?=\s)[ \t]*)*)(${ONE_LINE_KEY})?[ \t]*(?:[&!]\S*[ \t]*)*`, 'y');
const PLAIN = String.raw`(?:[^\s[\]{},:]|:(?=[^\s[\]{},])|\s+(?=[^\s#[\]{},]))+`;
const FLOW_TOKEN = new RegExp(String.raw`\s+|#.*|[[\]{},:]|[&!][^\s[\]{},]*|${QUOTED}|(?!["'])${PLAIN}`, 'y');

/** Where the lines begin that go on inside brackets, braces or quotes. One pass, however many there are. */
export function enclosedLines(text: string): number[] {
  const starts: number[] = [];
  /** The column of the key or dash whose value comes next. */
  let owner = -1;
  for (let at = lineStart(text, 0); at < text.length; ) {
    LEAD.lastIndex = at;
    const [lead, indent = '', dashes = '', key] = LEAD.exec(text) as RegExpExecArray;
    if (key || dashes) owner = indent.length + (key ? dashes.length : dashes.trimEnd().length - 1);
    const value = at + lead.length;
    const first = text[value] ?? '\n';
    if ('[{"\''.includes(first)) {
      const end = closingOf(text, value);
      for (at = lineEnd(text, value); at < end; at = lineEnd(text, at)) starts.push(at);
    } else if ('#\r\n'.includes(first) || text.startsWith('---', at)) at = lineEnd(text, value);
    else at = behindText(text, lineEnd(text, value), owner);
  }
  return starts;
}

function closingOf(text: string, opening: number): number {
  let depth = 0;
  FLOW_TOKEN.lastIndex = opening;
  do {
    const token = FLOW_TOKEN.exec(text)?.[0];
    // The reader would blame the end of the file; the fault is where it was opened.
    if (token === undefined) throw new YamlFault('yaml-unreadable', { line: lineNumber(text, opening) });
    if (token === '[' || token === '{') depth += 1;
    if (token === ']' || token === '}') depth -= 1;
  } while (depth > 0);
  return FLOW_TOKEN.lastIndex;
}

/** In a text without quotes a bracket is a character like any other, for as long as its lines are indented. */
function behindText(text: string, from: number, owner: number): number {
  let at = from;
  while (at < text.length) {
    const indent = text.slice(at, lineEnd(text, at)).search(/\S/);
    if (indent >= 0 && indent <= owner) break;
    at = lineEnd(text, at);
  }
  return at;
}
