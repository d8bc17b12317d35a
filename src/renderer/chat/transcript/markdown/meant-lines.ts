import { columnOf } from './columns.ts';
import { fenceAfter, isDocument } from './markdown-blocks.ts';
import { ITEM, nestItems } from './nested-items.ts';
import { withoutOpenEnd } from './open-end.ts';

const FENCE_SIGN = /[`~](?=[`~]{2})/;
const TABLE_ROW = /^\s*\|.*\|\s*$/;
/** A heading whose blank was forgotten. A single sign may be a number's or a tag's. */
const HEADING = /^( {0,3}#{2,6})(?=[^\s#])/;

interface Origin {
  /** Written by a model, line by line as it means it. */
  isModels: boolean;
  /** More of it is on its way. */
  grows?: boolean;
}

/** The Markdown of a block as its writer meant it, where the reader would take a line for something else. */
export function meantLines(text: string, { isModels, grows }: Origin): string {
  let fence: string | undefined;
  let above = '';
  /** Where the words begin of the item that is open: what stands four further right, below an empty line, is code. */
  let words = 0;
  let isIndentedCode = false;
  const nest = nestItems();
  const lines = text.split('\n').map((written) => {
    const before = fence;
    fence = fenceAfter(written, before);
    const line = isModels ? nest(written, before !== undefined) : written;
    // A longer fence than those inside.
    if (isDocument(before) !== isDocument(fence)) return line.replace(FENCE_SIGN, '$&$&');
    if (before !== undefined || fence !== undefined || !isModels) return line;
    const upper = above;
    above = line;
    if (line.trim() === '') return line;
    isIndentedCode = (isIndentedCode || upper.trim() === '') && columnOf(line) >= words + 4;
    if (isIndentedCode) return line;
    words = ITEM.exec(line)?.[0].length ?? words;
    // Three dashes part what is above from what follows, and text without bars is no row.
    const isApart = line.trim() === '---' || (TABLE_ROW.test(upper) && !line.includes('|'));
    return (isApart && upper.trim() !== '' ? '\n' : '') + line.replace(HEADING, '$1 ');
  });
  return (grows && fence === undefined && !isIndentedCode ? withoutOpenEnd(lines) : lines).join('\n');
}
