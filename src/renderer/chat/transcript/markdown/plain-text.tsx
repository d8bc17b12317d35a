const PIECE_CHARS = 8192;
/** How far a cut may move to find the end of a line or of a word. */
const REACH = 512;

/** A text as it is. A very long one lies in pieces, of which the browser lays out only those in sight. */
export function PlainText({ text }: { text: string }) {
  if (text.length <= 2 * PIECE_CHARS) return text;
  const pieces = [];
  for (let start = 0, end = 0; start < text.length; start = end) {
    end = cutAfter(text, start + PIECE_CHARS);
    pieces.push(
      <span key={start} className="piece">
        {text.slice(start, end)}
      </span>,
    );
  }
  return pieces;
}

function cutAfter(text: string, from: number): number {
  const near = text.slice(from, from + REACH);
  if (near.length < REACH) return text.length;
  const gap = near.includes('\n') ? near.indexOf('\n') : near.indexOf(' ');
  if (gap !== -1) return from + gap + 1;
  return /^[\udc00-\udfff]/.test(near) ? from + 1 : from;
}
