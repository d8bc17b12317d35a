interface ExportedPart {
  text: string;
  /** Its last turn stands in the next part too. */
  lastTurnWentAlong: boolean;
  /** Before it, there is but a heading. */
  firstPrompt: string;
}

/** One text of a conversation's parts, the oldest first, without what a later one already holds of an earlier one. */
export function joinExports(parts: readonly ExportedPart[]): string {
  return parts.reduceRight((later, part) => withoutRepeated(part, later) + later, '');
}

function withoutRepeated({ text, lastTurnWentAlong, firstPrompt }: ExportedPart, later: string): string {
  const begin = beginOfRepeated(text, later);
  // All but a heading stands in the later part: the engine gives a conversation whole. At 0 stands an unknown prompt.
  if (!lastTurnWentAlong && text.indexOf(inEachFormat(firstPrompt)) >= Math.max(begin, 1)) return '';
  return lastTurnWentAlong ? text.slice(0, begin) : text;
}

/** The longest piece of a text that no format writes in another way. */
const inEachFormat = (text: string): string =>
  text.split(/[^\p{L}\p{N} ]+/u).reduce((longest, piece) => (piece.length > longest.length ? piece : longest), '');

/** Where the longest end of `text` begins that `later` holds too. It begins with a line, or with an element. */
function beginOfRepeated(text: string, later: string): number {
  const begins = [...text.matchAll(/^(?=.)|(?<=>)(?=<)/gm)].map(({ index }) => index);
  let [from, to] = [0, begins.length];
  while (from < to) {
    const middle = (from + to) >> 1;
    if (later.includes(text.slice(begins[middle]).trimEnd())) to = middle;
    else from = middle + 1;
  }
  return begins[from] ?? text.length;
}
