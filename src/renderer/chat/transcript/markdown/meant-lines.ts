import { fenceAfter, isDocument } from './markdown-blocks.ts';
import { nestItems } from './nested-items.ts';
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
    // Three dashes part what is above from what follows, and text without bars is no row.
    const isApart = line.trim() === '---' || (TABLE_ROW.test(upper) && !line.includes('|'));
    return (isApart && upper.trim() !== '' && line.trim() !== '' ? '\n' : '') + line.replace(HEADING, '$1 ');
  });
  return (grows && fence === undefined ? withoutOpenEnd(lines) : lines).join('\n');
}
