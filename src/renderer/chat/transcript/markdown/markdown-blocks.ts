const FENCE = /^\s*(`{3,}|~{3,})([\s\S]*)$/;
const FIRST_FENCE = /^\s*(?:(?:[-*+]|\d{1,9}[.)])[ \t]+)*(`{3,}|~{3,})([\s\S]*)$/;
export const LIST_ITEM = /^ {0,3}(?:[-*+]|\d{1,9}[.)])(?:\s|$)/;
const DEFINITION = /^ {0,3}\[[^\]\n]+\]:/m;

/** Reading more than this as one piece of Markdown would hold up the window. */
export const LONGEST_BLOCK = 50_000;

/** A definition may serve links anywhere in the text, which then stays in one piece as long as it can. */
const staysWhole = (text: string) => text.length <= LONGEST_BLOCK && DEFINITION.test(text);

/**
 * Cuts Markdown into pieces that mean the same alone as together. While an answer streams in, only its last piece
 * changes, so only that has to be read again.
 */
export function markdownBlocks(text: string): string[] {
  if (staysWhole(text)) return [text];
  const blocks: string[] = [];
  let block: string[] = [];
  /** What the block is: its first line with words, or a list's latest item, which may follow a text at once. */
  let head: string | undefined;
  let fence: string | undefined;
  let afterBlank = false;
  for (const line of text.split('\n')) {
    const isBlank = line.trim() === '';
    if (afterBlank && !isBlank && fence === undefined && head !== undefined && beginsBlock(line, head)) {
      blocks.push(block.join('\n'));
      block = [];
      head = undefined;
    }
    block.push(line);
    if (!isBlank && (head === undefined || (fence === undefined && LIST_ITEM.test(line)))) head = line;
    afterBlank = isBlank;
    fence = fenceAfter(line, fence);
  }
  if (head !== undefined) blocks.push(block.join('\n'));
  return blocks;
}

/** The fence of a document that is shown as code, with room for the fence of code within it. */
const DOCUMENT = /^\s*(?:md|markdown)\b/i;
export const isDocument = (fence: string | undefined): boolean => fence?.includes(' ') === true;

/**
 * The fence of the code that is open after this line, given the one that was open before it. Models write a document
 * with code in it with one kind of fence: there, one with a language opens, and the next without one closes the same.
 */
export function fenceAfter(line: string, open: string | undefined): string | undefined {
  const [, run = '', rest = ''] = (open === undefined ? FIRST_FENCE : FENCE).exec(line) ?? [];
  if (open === undefined) {
    const opens = run !== '' && !(run[0] === '`' && rest.includes('`'));
    return opens ? run + (DOCUMENT.test(rest) ? ' ' : '') : undefined;
  }
  const [outer = '', inner] = open.split(' ');
  const isBare = rest.trim() === '';
  if (inner) return run.startsWith(inner) && isBare ? `${outer} ` : open;
  if (inner === '' && run === outer && !isBare) return `${outer} ${run}`;
  return run.startsWith(outer) && isBare ? undefined : open;
}

/** In a list, what is indented and other items still belong to what was before the blank line; so does indented code. */
function beginsBlock(line: string, head: string): boolean {
  return LIST_ITEM.test(head) ? !/^\s/.test(line) && !LIST_ITEM.test(line) : !/^(?: {4}|\t)/.test(line);
}

/** A text in sections of a screen or so, each of whole blocks. */
export interface Sections {
  readonly text: string;
  readonly sections: readonly string[];
  /** Where the last section begins. */
  readonly last: number;
}

const SECTION_BLOCKS = 12;

/** The sections of `text`. If it only grew since `before`, nothing but the last section is read. */
export function markdownSections(text: string, before?: Sections): Sections {
  if (before?.text === text) return before;
  const grown = before !== undefined && before.last > 0 && text.startsWith(before.text);
  const kept = grown ? before.sections.slice(0, -1) : [];
  const start = grown ? before.last : 0;
  const tail = text.slice(start);
  if (grown && staysWhole(tail) && staysWhole(text)) return { text, sections: [text], last: 0 };
  const blocks = markdownBlocks(tail);
  const sections = [...kept];
  let last = start;
  for (let index = 0; index < blocks.length; index += SECTION_BLOCKS) {
    const section = blocks.slice(index, index + SECTION_BLOCKS).join('\n');
    sections.push(section);
    if (index + SECTION_BLOCKS < blocks.length) last += section.length + 1;
  }
  return { text, sections, last };
}

/** Pieces of a text that were cut at line ends, each with where it begins. */
export function withOffsets(pieces: readonly string[], first = 0): { text: string; offset: number }[] {
  let next = first;
  return pieces.map((text) => {
    const offset = next;
    next += text.length + 1;
    return { text, offset };
  });
}
