import { memo, startTransition, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { MarkdownBlock } from './markdown-block.tsx';
import { markdownBlocks, markdownSections, type Sections, withOffsets } from './markdown-blocks.ts';
import './prose.css';

interface AgentMarkdownProps {
  children: string;
  /** For what a model wrote: tells this text from all others, for remembering which of its code was unfolded. */
  scope?: string;
  /** More of it is on its way. */
  grows?: boolean;
}

/** A line that may yet become a list or a table; till then, the reader would make a heading of what stands above it. */
const BEGUN_LINE = /\n[ \t]*[-=]+[ \t]*$/;

/** An agent's text, inside of a `.prose`. While it grows, only its last paragraph is read and drawn again. */
export const AgentMarkdown = memo(function AgentMarkdown({ children, scope = '', grows }: AgentMarkdownProps) {
  const text = grows ? children.replace(BEGUN_LINE, '') : children;
  const before = useRef<Sections>(undefined);
  const known = useMemo(() => markdownSections(text, before.current), [text]);
  useLayoutEffect(() => {
    before.current = known;
  }, [known]);
  const { sections } = known;
  // A long text is first drawn from its end, where one reads; the rest follows when there is time.
  const [isWhole, setWhole] = useState(sections.length <= 2);
  useEffect(() => startTransition(() => setWhole(true)), []);
  return withOffsets(sections)
    .slice(isWhole ? 0 : -2)
    .map((section) => <Section key={section.offset} {...section} scope={scope} />);
});

const Section = memo(function Section({ text, offset, scope }: { text: string; offset: number; scope: string }) {
  // Lists and tables run as their text does, whatever the interface's language.
  return (
    <div dir="auto">
      {withOffsets(markdownBlocks(text), offset).map((block) => (
        <MarkdownBlock key={block.offset} text={block.text} id={`${scope}:${block.offset}`} keepsLines={scope !== ''} />
      ))}
    </div>
  );
});
