import { memo, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { useI18n } from '../../../i18n/index.ts';
import { Button, CopyButton } from '../../../ui/index.ts';
import { useToolDisclosure } from '../disclosure.tsx';
import { PlainText } from './plain-text.tsx';
import { type ColouredLine, useColours } from './use-colours.ts';

/** Code of more than forty lines shows its first twenty until it is unfolded. */
const LONG_CODE = /^(?:.*\n){40}/;
const FOLDED_PART = /^(?:.*\n){19}.*/;
/** Drawings of lines and boxes are no program, whatever their fence says. */
const BOX_DRAWING_RE = /^[ \t]*[\u2500-\u259f]/m;

interface CodeBlockProps {
  code: string;
  language: string;
  blockId: string;
}

/** A block of code with its language, its colours and a way to copy it. */
export const CodeBlock = memo(function CodeBlock({ code: written, language, blockId }: CodeBlockProps) {
  const { t } = useI18n();
  const code = written.replaceAll('\r\n', '\n');
  const isLong = LONG_CODE.test(code);
  // Code that grows long before the user's eyes isn't folded away under them.
  const [cameShort] = useState(!isLong);
  const [open, setOpen] = useToolDisclosure(`code:${blockId}`, cameShort);
  const shown = isLong && !open ? (FOLDED_PART.exec(code)?.[0] ?? code) : code;

  return (
    <div className="block">
      <header>
        <span className="fill cut">{language || 'text'}</span>
        <CopyButton text={code} />
      </header>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: code that is wider than the page scrolls by keyboard too. */}
      <pre tabIndex={0}>
        <ColouredCode code={shown} language={BOX_DRAWING_RE.test(code.slice(0, 400)) ? '' : language} />
        {shown.length < code.length && <Folded text={code.slice(shown.length + 1)} onFound={() => setOpen(true)} />}
      </pre>
      {isLong && (
        <footer>
          <Button kind="quiet" size="small" aria-expanded={open} onClick={() => setOpen(!open)}>
            {t(open ? 'common.showLess' : 'common.showMore')}
          </Button>
        </footer>
      )}
    </div>
  );
});

/** Out of sight, but not for the browser's search, which unfolds it. */
function Folded({ text, onFound }: { text: string; onFound(): void }) {
  const part = useRef<HTMLElement>(null);
  const unfold = useEffectEvent(onFound);
  useLayoutEffect(() => {
    const element = part.current;
    element?.setAttribute('hidden', 'until-found'); // React writes `hidden` without its value
    element?.addEventListener('beforematch', unfold);
    return () => element?.removeEventListener('beforematch', unfold);
  }, []);
  return (
    <code ref={part} className="folded">
      <PlainText text={text} />
    </code>
  );
}

/** Code in its colours, as far as `longest` characters; plain where the language isn't known. */
export function ColouredCode({ code, language, longest }: { code: string; language: string; longest?: number }) {
  const { lines, rest } = useColours(code, language, longest);
  return (
    <code className="coloured">
      {lines.map((line, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: lines stay in their places.
        <Line key={index} line={line} isFirst={index === 0} />
      ))}
      <PlainText text={rest} />
    </code>
  );
}

const Line = memo(function Line({ line, isFirst }: { line: ColouredLine; isFirst: boolean }) {
  return (
    <span>
      {!isFirst && '\n'}
      {line.map(([text, color], place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: so do the pieces of a line.
        <span key={place} style={{ color }}>
          {text}
        </span>
      ))}
    </span>
  );
});
