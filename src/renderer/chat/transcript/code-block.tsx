import { memo, useEffect, useState } from 'react';
import { CopyButton } from '../../ui/index.ts';
import { type CodeToken, highlightCode } from './highlight.ts';

/** A block of code with its language, a way to copy it and, once it is complete, its colours. */
export const CodeBlock = memo(function CodeBlock({ code, language }: { code: string; language: string }) {
  const [colored, setColored] = useState<{ code: string; lines: CodeToken[][] }>();

  useEffect(() => {
    let live = true;
    // While it streams in, code changes with every word: waits for a pause.
    const timer = setTimeout(async () => {
      const lines = await highlightCode(code, language);
      if (live && lines) setColored({ code, lines });
    }, 120);
    return () => {
      live = false;
      clearTimeout(timer);
    };
  }, [code, language]);

  return (
    <div className="block">
      <header>
        <span className="fill cut">{language || 'text'}</span>
        <CopyButton text={code} />
      </header>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: code that is wider than the page scrolls by keyboard too. */}
      <pre tabIndex={0}>
        <code>{colored?.code === code ? colored.lines.map(renderLine) : code}</code>
      </pre>
    </div>
  );
});

function renderLine(line: CodeToken[], index: number) {
  return (
    <span key={index}>
      {index > 0 && '\n'}
      {line.map(([text, color], place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: so are the pieces of a line.
        <span key={place} style={{ color }}>
          {text}
        </span>
      ))}
    </span>
  );
}
