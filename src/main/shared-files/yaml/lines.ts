/** Places in a text, by its lines. */

/** The first character from here that is neither blank nor inside a comment. */
export function skipTrivia(text: string, from: number, to = text.length): number {
  let at = from;
  while (at < to) {
    if (text[at] === '#') at = lineEnd(text, at);
    else if (/\s|\uFEFF/.test(text[at] as string)) at += 1;
    else break;
  }
  return Math.min(at, to);
}

/** The place after the next line feed. */
export function lineEnd(text: string, at: number): number {
  const feed = text.indexOf('\n', at);
  return feed < 0 ? text.length : feed + 1;
}

/** A byte order mark is no part of the first line. */
export function lineStart(text: string, at: number): number {
  const start = at > 0 ? text.lastIndexOf('\n', at - 1) + 1 : 0;
  return start === 0 && text[0] === '\uFEFF' ? 1 : start;
}

export function column(text: string, at: number): number {
  return at - lineStart(text, at);
}

/** Whether only blanks stand before this place on its line. */
export function beginsLine(text: string, at: number): boolean {
  return text.slice(lineStart(text, at), at).trim() === '';
}
