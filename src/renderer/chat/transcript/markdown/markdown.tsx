import { memo, startTransition, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { signsOf } from '../../../ui/index.ts';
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

/** An agent's text, inside of a `.prose`. While it grows, only its last paragraph is read and drawn again. */
export const AgentMarkdown = memo(function AgentMarkdown({ children, scope = '', grows }: AgentMarkdownProps) {
  const before = useRef<Sections>(undefined);
  const known = useMemo(() => markdownSections(children, before.current), [children]);
  useLayoutEffect(() => {
    before.current = known;
  }, [known]);
  const { sections } = known;
  // A long text is first drawn from its end, where one reads; the rest follows when there is time.
  const [isWhole, setWhole] = useState(sections.length <= 2);
  useEffect(() => startTransition(() => setWhole(true)), []);
  return withOffsets(sections)
    .slice(isWhole ? 0 : -2)
    .map((section, index, shown) => (
      <Section key={section.offset} {...section} scope={scope} grows={grows && index === shown.length - 1} />
    ));
});

interface SectionProps {
  text: string;
  offset: number;
  scope: string;
  grows?: boolean;
}

const Section = memo(function Section({ text, offset, scope, grows }: SectionProps) {
  // Lists and tables run as their text does, whatever the interface's language.
  return (
    <div dir="auto" className={signsOf(text)}>
      {withOffsets(markdownBlocks(text), offset).map((block, index, blocks) => (
        <MarkdownBlock
          key={block.offset}
          text={block.text}
          id={`${scope}:${block.offset}`}
          isModels={scope !== ''}
          grows={grows && index === blocks.length - 1}
        />
      ))}
    </div>
  );
});
