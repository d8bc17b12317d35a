import { type ComponentProps, memo, startTransition, useEffect, useMemo, useState } from 'react';
import ReactMarkdown, { type Components } from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { CodeBlock } from './code-block.tsx';
import { markdownBlocks } from './markdown-blocks.ts';

/** So many pieces of a long text are drawn at once, from its end; the rest follows when there is time. */
const FIRST_BLOCKS = 24;

/** An agent's text. While it grows, only its last paragraph is read and drawn again. */
export const AgentMarkdown = memo(function AgentMarkdown({ text }: { text: string }) {
  const blocks = useMemo(() => markdownBlocks(text), [text]);
  const [isWhole, setWhole] = useState(blocks.length <= FIRST_BLOCKS);
  useEffect(() => startTransition(() => setWhole(true)), []);
  const start = isWhole ? 0 : blocks.length - FIRST_BLOCKS;
  // biome-ignore lint/suspicious/noArrayIndexKey: a growing text keeps its pieces in place.
  return blocks.map((block, index) => index >= start && <MarkdownBlock key={index} text={block} />);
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
