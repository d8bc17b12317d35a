import { fenceAfter, LIST_ITEM } from './markdown-blocks.ts';

/** More quotes and lists inside each other than any reader could follow. */
const TOO_DEEP = /^(?:[ \t]*(?:>|[-*+][ \t]|\d{1,9}[.)][ \t])){32}/;
const INLINE_MARK = /[*_~[\]<`]/g;
const TABLE_RULE = /^[\s>|:]*-[\s|:-]*$/;
/** Each mark of a paragraph may be tried against each other one. */
const MOST_PAIRS = 1500 ** 2;
/** Short rows are filled up, so a few characters can make many cells. */
const MOST_CELLS = 20_000;
/** Of one list or table. Their reading takes more than twice as long for twice as many. */
const MOST_LINES = 2000;

/** Whether reading this Markdown would hold up the window, short as it is. A model that repeats itself writes such text. */
export function isTooIntricate(block: string): boolean {
  let fence: string | undefined;
  let [marks, pairs, columns, cells, lines] = [0, 0, 0, 0, 0];
  for (const line of block.split('\n')) {
    const isCode = fence !== undefined;
    fence = fenceAfter(line, fence);
    if (isCode) continue;
    if (++lines > MOST_LINES) return true;

    const isBlank = line.trim() === '';
    if (isBlank) columns = 0;
    else if (line.includes('|') && TABLE_RULE.test(line)) columns = Math.max(columns, line.match(/-+/g)?.length ?? 0);
    cells += columns;
    if (isBlank || columns > 0 || LIST_ITEM.test(line.trimStart())) {
      pairs += marks ** 2;
      marks = 0;
    }
    marks += line.match(INLINE_MARK)?.length ?? 0;
    if (TOO_DEEP.test(line) || pairs + marks ** 2 > MOST_PAIRS || cells > MOST_CELLS) return true;
  }
  return false;
}
