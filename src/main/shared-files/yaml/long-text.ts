/** A text that somebody wrote by hand keeps its style, and as much of its lines as it can. */
import { parseYaml, valueAt } from './document.ts';
import type { YamlNode } from './nodes.ts';
import { renderInline } from './render.ts';
import type { Page } from './splice.ts';

type Encode = (piece: string) => string;

/**
 * The node's source for another text, or nothing when its style can't hold that one. `indent` is the column of its key
 * or dash. Adding an end to a text and taking it away again gives back the very source.
 */
export function restyledText(page: Page, node: YamlNode, next: string, indent: number): string | undefined {
  if (typeof node.value !== 'string' || node.kind !== 'scalar') return undefined;
  const source = page.text.slice(node.content, node.end);
  const candidates = /^[|>]/.test(source)
    ? blockSources(source, node.value, next, page.newline)
    : [inlineSource(source, node.value, next, page.newline, ' '.repeat(indent + 2))];
  return candidates.find((it) => it !== undefined && readsAsText(it, indent, next));
}

function inlineSource(source: string, old: string, next: string, newline: string, margin: string): string | undefined {
  const fold = lineWriter(newline, margin, true);
  const quote = /^["']/.exec(source)?.[0] ?? '';
  // Bare words are too easily read as something else: they stay bare only for the sake of a paragraph below them.
  if (!quote && !(old + next).includes('\n')) return undefined;
  const encode: Encode =
    quote === '"'
      ? (piece) => renderInline(piece).slice(1, -1)
      : (piece) => fold(quote ? piece.replaceAll("'", "''") : piece);
  const body = withOtherEnd(source.slice(0, source.length - quote.length), old, next, encode);
  return body === undefined ? undefined : body + quote;
}

function blockSources(source: string, old: string, next: string, newline: string): (string | undefined)[] {
  const [, style = '', marks = '', comment = '', body = ''] = /^([|>])([-+\d]*)([^\r\n]*)([\s\S]*)$/.exec(source) ?? [];
  const margin = /\n( +)\S/.exec(body)?.[1];
  if (!margin) return [];
  const core = next.replace(/\n+$/, '');
  const breaks = next.length - core.length;
  const header = marks.replace(/[-+]/, '') + (['-', ''][breaks] ?? '+') + comment;
  const keptLines = newline.repeat(Math.max(0, breaks - 1));
  const encode = lineWriter(newline, margin, style === '>');
  const lines = withOtherEnd(body.replace(/[\r\n]+$/, ''), old.replace(/\n+$/, ''), core, encode);
  return [
    lines && style + header + lines + keptLines,
    next.includes('\n') ? `|${header}${lineWriter(newline, margin, false)(`\n${core}`)}${keptLines}` : undefined,
  ];
}

/** Where lines are folded into one, a line break is written as a blank line. */
function lineWriter(newline: string, margin: string, folded: boolean): Encode {
  return (piece) => piece.replace(/\n+/g, (breaks) => newline.repeat(breaks.length + (folded ? 1 : 0)) + margin);
}

function withOtherEnd(source: string, old: string, next: string, encode: Encode): string | undefined {
  if (next.startsWith(old)) return source + encode(next.slice(old.length));
  const end = encode(old.slice(next.length));
  return old.startsWith(next) && source.endsWith(end) ? source.slice(0, -end.length) : undefined;
}

function readsAsText(source: string, indent: number, text: string): boolean {
  // The engine takes these for line breaks, and js-yaml doesn't.
  if (/[\u0085\u2028\u2029]/.test(source)) return false;
  try {
    return valueAt(parseYaml(`${' '.repeat(indent)}text: ${source}\n`).value, ['text']) === text;
  } catch {
    // This style has no way to write that text.
    return false;
  }
}
