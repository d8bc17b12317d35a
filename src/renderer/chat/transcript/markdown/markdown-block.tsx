import { type ComponentProps, createContext, type MouseEvent, memo, type ReactNode, useContext } from 'react';
import ReactMarkdown, { type Components } from 'react-markdown';
import remarkBreaks from 'remark-breaks';
import remarkCjkFriendly from 'remark-cjk-friendly';
import remarkCjkStrikethrough from 'remark-cjk-friendly-gfm-strikethrough';
import remarkGfm from 'remark-gfm';
import { useI18n } from '../../../i18n/index.ts';
import { ErrorBoundary } from '../../../ui/index.ts';
import { raise } from '../../../window-events.ts';
import { describeImageSrc, type MediaSegment, MediaSegmentView } from '../../media/index.ts';
import { CodeBlock } from './code-block.tsx';
import { isTooIntricate } from './intricacy.ts';
import { LONGEST_BLOCK } from './markdown-blocks.ts';
import { meantLines } from './meant-lines.ts';
import { keepSigns } from './meant-signs.ts';
import { placeMedia, withMediaMarks } from './media-marks.ts';
import { PlainText } from './plain-text.tsx';
import { dropStandIns, RESERVED, withAddressEnds, withStandIns } from './stand-ins.ts';
import { cellStyle } from './table-cells.ts';

const BlockContext = createContext<{ id: string; media: readonly MediaSegment[] }>({ id: '', media: [] });

type Plugins = NonNullable<ComponentProps<typeof ReactMarkdown>['remarkPlugins']>;

/** Figures such as 10~20 are no struck out text, and Chinese sets no blanks around what it stresses. */
const TWO_TILDES = { singleTilde: false };
const READERS: Plugins = [
  [remarkGfm, TWO_TILDES],
  remarkCjkFriendly,
  [remarkCjkStrikethrough, TWO_TILDES],
  keepSigns,
  dropStandIns,
];

/** An embedded one is long, but only its mark is read. */
const PICTURE = /\(data:image\/[^()\s]+(?=[)\s])/g;

interface MarkdownBlockProps {
  text: string;
  id: string;
  /** Its line ends stay: a model writes them where it means them. In a document they only fit its lines to a width. */
  isModels: boolean;
  /** More of it is on its way. */
  grows?: boolean;
}

/** A paragraph, list, table or piece of code. One that can't be read in time, or at all, stands as it was written. */
export const MarkdownBlock = memo(function MarkdownBlock({ text, id, isModels, grows }: MarkdownBlockProps) {
  const { t } = useI18n();
  const isShort = text.length <= LONGEST_BLOCK || text.replace(PICTURE, '').length <= LONGEST_BLOCK;
  const mayFit = isShort && !RESERVED.test(text);
  const { marked, media } = mayFit ? withMediaMarks(withAddressEnds(text)) : { marked: text, media: [] };
  const asWritten = <AsWritten text={text} id={id} />;
  if (!mayFit || marked.length > LONGEST_BLOCK || isTooIntricate(marked)) return asWritten;
  return (
    <ErrorBoundary fallback={() => asWritten}>
      <BlockContext value={{ id, media }}>
        <ReactMarkdown
          remarkPlugins={[...READERS, ...(isModels ? [remarkBreaks] : []), [placeMedia, media]]}
          remarkRehypeOptions={{ footnoteLabel: t('reading.footnotes') }}
          components={MARKDOWN_COMPONENTS}
        >
          {meantLines(withStandIns(marked, grows), { isModels, grows })}
        </ReactMarkdown>
      </BlockContext>
    </ErrorBoundary>
  );
});

function AsWritten({ text, id }: { text: string; id: string }) {
  const [opening, fence = '', language = ''] = /^(`{3,}|~{3,}) *([\w+#-]*).*\n/.exec(text.slice(0, 200)) ?? [];
  const closing = opening ? text.indexOf(`\n${fence}`) : -1;
  const rest = opening ? (closing === -1 ? '' : text.slice(closing + 1 + fence.length).trim()) : text;
  return (
    <>
      {opening && (
        <CodeBlock
          code={text.slice(opening.length, closing === -1 ? undefined : closing)}
          language={language}
          blockId={`${id}:0`}
        />
      )}
      {rest && (
        <p className="plain">
          <PlainText text={rest} />
        </p>
      )}
    </>
  );
}

const MARKDOWN_COMPONENTS: Components = {
  a: ({ href, children }) => <Link href={href}>{children}</Link>,
  img: ({ src, alt }) =>
    typeof src === 'string' && src ? (
      <MediaSegmentView key={src} token={describeImageSrc(src)} raw={alt || src} />
    ) : null,
  span: function Media({ node, children }) {
    const segment = useContext(BlockContext).media[Number(node?.properties['data-media'])];
    return segment ? <MediaSegmentView key={segment.token.src} token={segment.token} raw={children} /> : children;
  },
  pre: function Code({ node }) {
    const { id } = useContext(BlockContext);
    const code = node?.children[0];
    if (code?.type !== 'element') return null;
    const text = code.children.map((child) => (child.type === 'text' ? child.value : '')).join('');
    const names = code.properties.className;
    const language = Array.isArray(names) ? String(names[0] ?? '').replace(/^language-/, '') : '';
    return (
      <CodeBlock code={text.replace(/\n$/, '')} language={language} blockId={`${id}:${node?.position?.start.offset}`} />
    );
  },
  th: ({ node, ...cell }) => <th {...cell} style={{ ...cell.style, ...cellStyle(node) }} />,
  td: ({ node, ...cell }) => <td {...cell} style={{ ...cell.style, ...cellStyle(node) }} />,
  table: ({ children }) => (
    <div className="table">
      <table>{children}</table>
    </div>
  ),
};

/** The window itself never goes anywhere. A page that shows web addresses takes the event; else the browser does. */
function Link({ href = '', children }: { href?: string; children: ReactNode }) {
  const protocol = href && URL.parse(href, 'https://relative.invalid')?.protocol;
  if (protocol !== 'https:' && protocol !== 'http:' && protocol !== 'mailto:') return <span>{children}</span>;

  function follow(event: MouseEvent) {
    event.preventDefault();
    if ((event.target as Element).closest('button')) return; // A picture inside of the link has its own click.
    const isTaken = protocol !== 'mailto:' && raise('web-preview:navigate', href);
    if (!isTaken && URL.canParse(href)) void window.ostrelAPI.openExternal(href);
  }
  return (
    <a href={href} data-tip={href} onClick={follow}>
      {children}
    </a>
  );
}
