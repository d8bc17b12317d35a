import {
  type ComponentProps,
  memo,
  startTransition,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import ReactMarkdown, { type Components } from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { CodeBlock } from './code-block.tsx';
import { markdownBlocks, markdownSections, type Sections } from './markdown-blocks.ts';

/** An agent's text. While it grows, only its last paragraph is read and drawn again. */
export const AgentMarkdown = memo(function AgentMarkdown({ text }: { text: string }) {
  const before = useRef<Sections>(undefined);
  const known = useMemo(() => markdownSections(text, before.current), [text]);
  useLayoutEffect(() => {
    before.current = known;
  }, [known]);
  const { sections } = known;
  // A long text is first drawn from its end, where one reads; the rest follows when there is time.
  const [isWhole, setWhole] = useState(sections.length <= 2);
  useEffect(() => startTransition(() => setWhole(true)), []);
  const start = isWhole ? 0 : sections.length - 2;
  return sections.map(
    // biome-ignore lint/suspicious/noArrayIndexKey: a growing text keeps its pieces in place.
    (section, index) => index >= start && <Section key={index} text={section} />,
  );
});

const Section = memo(function Section({ text }: { text: string }) {
  const blocks = useMemo(() => markdownBlocks(text), [text]);
  // Lists and tables run as their text does, whatever the interface's language.
  return (
    <div dir="auto">
      {blocks.map((block, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: so do the blocks of a section.
        <MarkdownBlock key={index} text={block} />
      ))}
    </div>
  );
});

const MarkdownBlock = memo(function MarkdownBlock({ text }: { text: string }) {
  return (
    <ReactMarkdown remarkPlugins={plugins} components={components}>
      {text}
    </ReactMarkdown>
  );
});

const plugins = [remarkGfm];

const components: Components = {
  a: ({ href, children }) => <Link href={href}>{children}</Link>,
  // A picture from elsewhere would tell its server that it was looked at.
  img: ({ src, alt }) => <Link href={typeof src === 'string' ? src : undefined}>{alt || src}</Link>,
  pre: ({ node }) => {
    const code = node?.children[0];
    if (code?.type !== 'element') return null;
    const text = code.children.map((child) => (child.type === 'text' ? child.value : '')).join('');
    const names = code.properties.className;
    const language = Array.isArray(names) ? String(names[0] ?? '').replace(/^language-/, '') : '';
    return <CodeBlock code={text.replace(/\n$/, '')} language={language} />;
  },
  table: ({ children }) => (
    <div className="table">
      <table>{children}</table>
    </div>
  ),
};

/** Opens outside: the window itself never goes anywhere. */
function Link({ href = '', children }: ComponentProps<'a'>) {
  const isOutside = /^(?:https?|mailto):/i.test(href);
  return isOutside ? (
    <a
      href={href}
      data-tip={href}
      onClick={(event) => {
        event.preventDefault();
        void window.ostrelAPI.openExternal(href);
      }}
    >
      {children}
    </a>
  ) : (
    <span>{children}</span>
  );
}
