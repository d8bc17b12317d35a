/*
 * Turns parts into bare characters. Neighbouring strings and inline elements are gathered into one
 * line, while each block element becomes a block of its own and sends what is nested in it back
 * through the same functions. The indent is handed down on that way and grows only inside list
 * items. Blocks are parted by a blank line, those within one list item by a single line end.
 */
import { type Element, isBlock, type Part } from './parts.ts';

/** For a field that takes no more: code as it is, tables as spreadsheets take them, lists with their marks. */
export function plainTextOf(parts: readonly Part[], indent = ''): string {
  return blocksOf(parts, indent).join('\n\n');
}

/** `indent`: where the lists among them begin. */
function blocksOf(parts: readonly Part[], indent: string): string[] {
  const blocks: string[] = [];
  let line: Part[] = [];
  const endLine = () => {
    const text = lineOf(line);
    if (text) blocks.push(text);
    line = [];
  };
  for (const part of parts) {
    if (typeof part === 'string' || !isBlock(part)) line.push(part);
    else {
      endLine();
      const text = blockText(part, indent);
      if (text) blocks.push(text);
    }
  }
  endLine();
  return blocks;
}

const SUPERSCRIPTS = new Map([...'0123456789+-()n'].map((sign, at) => [sign, '⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁽⁾ⁿ'[at]]));

/** "10²", "2027¹": as plain digits they would belong to the number before them. */
const raised = (text: string): string =>
  [...text].every((sign) => SUPERSCRIPTS.has(sign)) ? text.replace(/./g, (sign) => SUPERSCRIPTS.get(sign) ?? '') : text;

/**
 * Blanks around a break go, and a line of nothing but blanks becomes empty, which `endLine` then
 * leaves out.
 */
const lineOf = (parts: readonly Part[]) =>
  parts
    .map(inlineText)
    .join('')
    .replace(/ *\n */g, '\n')
    .trim();

function inlineText(part: Part): string {
  if (typeof part === 'string') return part.replaceAll('\n', ' ');
  const { tag, attributes = {}, parts } = part;
  if (tag === 'br') return '\n';
  if (tag === 'img') return attributes.alt ?? '';
  const text = parts.map(inlineText).join('');
  if (tag === 'sup') return raised(text);
  // Without `mailto:` the address can equal the link's text, and then it isn't written twice.
  const address = attributes.href?.replace(/^mailto:/i, '');
  return address && address !== text && !/^(?:https?:|www\.)/i.test(text) ? `${text} (${address})` : text;
}

function blockText({ tag, attributes, parts }: Element, indent: string): string {
  if (tag === 'pre') return rawText(parts).replace(/\n$/, ''); // Markdown's reader ends code with one of its own.
  if (tag === 'table') return rowsOf(parts).join('\n');
  if (tag !== 'ul' && tag !== 'ol') return plainTextOf(parts, indent);
  const first = Number(attributes?.start ?? 1);
  return parts
    .filter((part) => typeof part !== 'string')
    .map((item, index) => {
      // An item's own `value` wins over counting: with `start` 3 the second item is "4. ". A list
      // nested in item "10. " begins four blanks further in, as wide as that mark.
      const mark = tag === 'ol' ? `${item.attributes?.value ?? first + index}. ` : '- ';
      return indent + mark + blocksOf(item.parts, indent + ' '.repeat(mark.length)).join('\n');
    })
    .join('\n');
}

const rawText = (parts: readonly Part[]): string =>
  parts.map((part) => (typeof part === 'string' ? part : rawText(part.parts))).join('');

function rowsOf(parts: readonly Part[]): string[] {
  return parts.flatMap((part) => {
    if (typeof part === 'string') return [];
    if (part.tag !== 'tr') return rowsOf(part.parts);
    const cells = part.parts.filter((cell) => typeof cell !== 'string');
    // Tabs and line ends inside a cell become blanks, or they would begin new cells and rows where
    // the text is pasted.
    return cells.map((cell) => plainTextOf(cell.parts).replace(/\s+/g, ' ')).join('\t');
  });
}
