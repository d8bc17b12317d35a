import { useLayoutEffect, useRef } from 'react';
import { CopyButton } from '../ui/index.ts';

/** What a program wrote. With `fromEnd` it shows the newest lines first. */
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
        {text}
      </pre>
      <CopyButton text={text} />
    </section>
  );
}
