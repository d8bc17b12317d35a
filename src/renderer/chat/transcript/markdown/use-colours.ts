import { useEffect, useRef, useState } from 'react';
import { pause } from '../../../pause.ts';
import { type CodeToken, highlightCode } from './highlight.ts';

/** Beyond this, colours cost more than they tell. */
const LONGEST_COLOURED = 20_000;
/** Between two colourings of code that is still coming in. */
const PAUSE_MS = 100;
const MOST_REMEMBERED = 100;

export type ColouredLine = readonly CodeToken[];

/** So that a block which is scrolled to again has its colours at once. */
const remembered = new Map<string, readonly ColouredLine[]>();

/**
 * The code in two parts: as far as it is the same as when it was last coloured, and the plain rest. So code that streams
 * in never loses a colour that it had.
 */
export function useColours(
  code: string,
  language: string,
  longest = LONGEST_COLOURED,
): { lines: ColouredLine[]; rest: string } {
  const head = code.slice(0, longest);
  const key = `${language}\n${head}`;
  const [known, setKnown] = useState(() => remembered.get(key) ?? []);
  const asked = useRef(Promise.resolve());
  const latest = useRef('');

  useEffect(() => {
    latest.current = key;
    if (!language) return;
    // One at a time, and of those that waited only the newest.
    asked.current = asked.current.then(async () => {
      if (latest.current !== key) return;
      const lines = remembered.get(key) ?? (await highlightCode(head, language));
      if (lines) setKnown(lines);
      if (lines && latest.current === key) remember(key, lines);
      await pause(PAUSE_MS);
    });
    return () => {
      latest.current = '';
    };
  }, [key, head, language]);

  return stillTrue(known, code);
}

function remember(key: string, lines: readonly ColouredLine[]): void {
  remembered.set(key, lines);
  const [oldest = ''] = remembered.keys();
  if (remembered.size > MOST_REMEMBERED) remembered.delete(oldest);
}

function stillTrue(known: readonly ColouredLine[], code: string) {
  const lines: ColouredLine[] = [];
  let end = 0;
  for (const line of known) {
    const text = (lines.length > 0 ? '\n' : '') + line.map(([piece]) => piece).join('');
    if (!code.startsWith(text, end)) break;
    lines.push(line);
    end += text.length;
  }
  return { lines, rest: code.slice(end) };
}
