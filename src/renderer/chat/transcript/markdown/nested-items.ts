import { columnOf } from './columns.ts';

export const ITEM = /^\s*(?:[-*+]|(\d{1,9})[.)]) {1,4}(?=\S)/;

interface Item {
  /** Where it was written. */
  column: number;
  /** Where its words begin now. */
  words: number;
  isNumbered: boolean;
  /** How far to the right it was moved, and what is below it. */
  by: number;
  below: number;
}

/**
 * Models indent a list below a numbered item by two blanks, but the reader takes it for the item's only from where its
 * words begin. Given a block's lines in order, answers each as far to the right as was meant.
 */
export function nestItems(): (line: string, isCode: boolean) => string {
  const open: Item[] = [];
  let by = 0;
  /** Code may stand further left than its fence, but not than the item's words, which would end there. */
  let edge = 0;
  return (line, isCode) => {
    const isBlank = line.trim() === '';
    const column = columnOf(line);
    if (isCode) return moved(line, by > 0 && !isBlank ? Math.max(by, edge - column) : by);
    if (isBlank) return line;

    while ((open.at(-1)?.column ?? -1) >= column) open.pop();
    const parent = open.at(-1);
    const [mark, number] = ITEM.exec(line) ?? [];
    by = parent?.below ?? 0;
    if (parent?.isNumbered && column + by < parent.words) {
      // Any number but the first is the next item of the list itself, a little out of line.
      const begins = mark !== undefined && (number ?? '1') === '1';
      if (begins || parent.below > parent.by) by = parent.below = parent.words - column;
    }
    const start = column + by + (mark?.trimStart().length ?? 0);
    if (mark) open.push({ column, words: start, isNumbered: number !== undefined, by, below: by });
    edge = Math.max(0, ...open.map(({ words }) => words).filter((words) => words <= start));
    return moved(line, by);
  };
}

/** A tab takes up the blanks before it, so they stand behind it. */
const moved = (line: string, by: number): string =>
  by > 0 ? line.replace(/^(?: {0,3}\t)?/, `$&${' '.repeat(by)}`) : line;
