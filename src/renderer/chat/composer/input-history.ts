import { LONGEST_TYPED_TEXT } from '../attachments/index.ts';

const MOST_TEXTS = 100;

const fitsField = (text: string) => text.length <= LONGEST_TYPED_TEXT;

/** What was sent, for the arrow keys to bring back. `stored` gives the conversation's own questions, oldest first. */
export function createInputHistory(stored: () => readonly string[]) {
  let sent: string[] = [];
  let walk: { texts: string[]; at: number } | undefined;
  return {
    push(text: string): void {
      if (text) sent = [...sent, text].slice(-MOST_TEXTS);
      walk = undefined;
    },
    /** The text one step back (1) or forth (-1). Nothing when the field holds words of the user's own. */
    recall(shown: string, step: 1 | -1): string | undefined {
      if (shown === '') walk = { texts: ['', ...new Set([...stored(), ...sent].filter(fitsField).reverse())], at: 0 };
      if (walk?.texts[walk.at] !== shown) return undefined;
      const text = walk.texts[walk.at + step];
      if (text !== undefined) walk.at += step;
      return text;
    },
  };
}
