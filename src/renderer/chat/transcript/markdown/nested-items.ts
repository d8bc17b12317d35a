import { columnOf } from './columns.ts';
import { LIST_ITEM } from './markdown-blocks.ts';

const NUMBERED = /^ {0,3}\d{1,9}[.)] +/;
/** Any other number is the next item of the list itself, a little out of line. */
const FIRST_ITEM = /^\s*(?:[-*+]|1[.)])\s/;

/**
 * Models indent a list below a numbered item by two blanks, but the reader takes it for the item's only from where its
 * words begin. Given a block's lines in order, answers each as far to the right as was meant.
 */
export function nestItems(): (line: string, isCode: boolean) => string {
  /** Where the item begins that is open, and its words. */
  let [edge, words] = [Number.POSITIVE_INFINITY, 0];
  let missing = 0;
  return (line, isCode) => {
    const column = columnOf(line);
    if (line.trim() === '') return isCode ? moved(line, missing) : line;
    // Code may stand further left than its fence, but not than the item, which would end there.
    if (isCode) return moved(line, missing && Math.max(missing, words - column));
    if (column > edge) {
      const isFirst = missing === 0 && LIST_ITEM.test(line) && FIRST_ITEM.test(line);
      if (isFirst || missing > 0) missing = Math.max(missing, words - column);
      return moved(line, missing);
    }
    const [start] = NUMBERED.exec(line) ?? [];
    [edge, words, missing] = start ? [column, start.length, 0] : [Number.POSITIVE_INFINITY, 0, 0];
    return line;
  };
}

/** A tab takes up the blanks before it, so they stand behind it. */
const moved = (line: string, by: number): string => line.replace(/^(?: {0,3}\t)?/, `$&${' '.repeat(by)}`);
