import { useLayoutEffect, useRef } from 'react';
import { CopyButton } from '../ui/index.ts';

const LONGEST_LINE = 1000;
const MOST_SHOWN = 50_000;

/** One line of a log may hold a whole picture, and wrapping megabytes stops the window for a minute. */
function excerpt(text: string, fromEnd = false): string {
  const cut = (line: string) => (line.length > LONGEST_LINE ? `${line.slice(0, LONGEST_LINE)}…` : line);
  const short = text.split('\n').map(cut).join('\n');
  if (short.length <= MOST_SHOWN) return short;
  return fromEnd ? `…${short.slice(-MOST_SHOWN)}` : `${short.slice(0, MOST_SHOWN)}…`;
}

/** What a program wrote; the button copies also what is too long to show. `fromEnd`: the newest lines first. */
export function Output({ label, text, fromEnd }: { label: string; text: string; fromEnd?: boolean }) {
  const block = useRef<HTMLPreElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another text has another end.
  useLayoutEffect(() => {
    if (fromEnd && block.current) block.current.scrollTop = block.current.scrollHeight;
  }, [text, fromEnd]);
  return (
    <section className="output" aria-label={label}>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: long output is scrolled with the keyboard. */}
      <pre ref={block} className="code" tabIndex={0}>
        {excerpt(text, fromEnd)}
      </pre>
      <CopyButton text={text} />
    </section>
  );
}
