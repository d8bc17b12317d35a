interface ExportedPart {
  text: string;
  /** Its last turn stands in the next part too. */
  lastTurnWentAlong: boolean;
}

/** One text of a conversation's parts, the oldest first, without what a later one already holds of an earlier one. */
export function joinExports(parts: readonly ExportedPart[]): string {
  return parts.reduceRight((later, part) => withoutRepeated(part, later) + later, '');
}

function withoutRepeated({ text, lastTurnWentAlong }: ExportedPart, later: string): string {
  const begin = beginOfRepeated(text, later);
  // All but a heading stands in the later part: the engine gives a conversation whole.
  if (!lastTurnWentAlong && begin < text.length / 2) return '';
  return lastTurnWentAlong ? text.slice(0, begin) : text;
}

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
