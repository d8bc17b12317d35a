import { memo, startTransition, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { MarkdownBlock } from './markdown-block.tsx';
import { markdownBlocks, markdownSections, type Sections, withOffsets } from './markdown-blocks.ts';
import './prose.css';

interface AgentMarkdownProps {
  children: string;
  /** Tells this text from all others, for remembering which of its code was unfolded. */
  scope?: string;
}

/** An agent's text, inside of a `.prose`. While it grows, only its last paragraph is read and drawn again. */
export const AgentMarkdown = memo(function AgentMarkdown({ children: text, scope = '' }: AgentMarkdownProps) {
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
        <MarkdownBlock key={block.offset} text={block.text} id={`${scope}:${block.offset}`} />
      ))}
    </div>
  );
});
