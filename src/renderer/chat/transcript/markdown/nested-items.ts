import { LIST_ITEM } from './markdown-blocks.ts';

const NUMBERED = /^ {0,3}\d{1,9}[.)] +/;

/**
 * Models indent a list below a numbered item by two blanks, but the reader takes it for the item's only from where its
 * words begin. Given a block's lines in order, answers each as far to the right as was meant.
 */
export function nestItems(): (line: string, isCode: boolean) => string {
  /** Where the item begins that is open, and its words. */
  let [edge, words] = [Number.POSITIVE_INFINITY, 0];
  let missing = 0;
  return (line, isCode) => {
    const indent = line.search(/\S/);
    if (indent === -1) return line;
    if (indent > edge) {
      if (missing === 0 && indent < words && !isCode && LIST_ITEM.test(line)) missing = words - indent;
      return ' '.repeat(missing) + line;
    }
    if (isCode) return line;
    const [start] = NUMBERED.exec(line) ?? [];
    [edge, words, missing] = start ? [indent, start.length, 0] : [Number.POSITIVE_INFINITY, 0, 0];
    return line;
  };
}
