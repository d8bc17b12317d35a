const BEFORE = 40;
const AFTER = 160;

/** The part of a text where the query is found, marked like the store's own snippets; '' when it isn't there. */
export function excerpt(text: string, query: string): string {
  const match = new RegExp(RegExp.escape(query), 'iu').exec(text);
  if (!match) return '';
  const end = match.index + match[0].length;
  const from = Math.max(0, match.index - BEFORE);
  const to = Math.min(text.length, end + AFTER);
  const cut = (start: number, stop: number) =>
    text.slice(start, stop).replace(/^[\udc00-\udfff]|[\ud800-\udbff]$/g, '');
  const lead = `${from > 0 ? '...' : ''}${cut(from, match.index)}`;
  return `${lead}<<${match[0]}>>${cut(end, to)}${to < text.length ? '...' : ''}`;
}

/** The snippet of a conversation whose title or id was found. */
export const highlightSessionMatch = (title: string | null, sessionId: string, query: string): string =>
  excerpt(title ?? '', query) || excerpt(sessionId, query);
