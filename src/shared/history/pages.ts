/** A page of a long text, counted in code points so that no character is ever cut in two. */
export interface HistoryContentPage {
  text: string;
  /** Position of the page's first code point in the whole text. */
  offset: number;
  hasMore: boolean;
}

/** Length of a page in code points. */
export const HISTORY_CONTENT_PAGE_CHARS = 65_536;

/** The page that begins at `offset`; empty when the text ends before it. */
export function takeHistoryContentPage(
  text: string,
  offset = 0,
  size = HISTORY_CONTENT_PAGE_CHARS,
): HistoryContentPage {
  const from = Math.max(0, Math.floor(offset));
  const start = skipCodePoints(text, 0, from);
  const end = skipCodePoints(text, start, Math.max(1, Math.floor(size)));
  return { text: text.slice(start, end), offset: from, hasMore: end < text.length };
}

function skipCodePoints(text: string, start: number, count: number): number {
  if (text.length - start <= count) return text.length;
  let at = start;
  for (let left = count; left > 0 && at < text.length; left--) at += isPair(text, at) ? 2 : 1;
  return at;
}

// codePointAt joins a high surrogate with a following low one only.
const isPair = (text: string, at: number): boolean => (text.codePointAt(at) ?? 0) > 0xffff;
