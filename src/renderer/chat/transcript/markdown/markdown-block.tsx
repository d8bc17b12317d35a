/*
 * Draws one block of Markdown with React. `readingOf` prepares the text, its plugins and its
 * media, ReactMarkdown builds the tree, and the components below replace links, pictures, code and
 * tables with the app's own. They reach the block's id and media through a context. A block
 * without a reading, or one that throws while it is drawn, falls back to `AsWritten`.
 */
import { createContext, type MouseEvent, memo, type ReactNode, useContext } from 'react';
import ReactMarkdown, { type Components, defaultUrlTransform } from 'react-markdown';
import { useI18n } from '../../../i18n/index.ts';
import { ErrorBoundary, toast } from '../../../ui/index.ts';
import { raise } from '../../../window-events.ts';
import { describeImageSrc, type MediaSegment, MediaSegmentView } from '../../media/index.ts';
import { CodeBlock } from './code-block.tsx';
import { PlainText } from './plain-text.tsx';
import { type ReadingOptions, readingOf } from './reading.ts';
import { cellStyle } from './table-cells.ts';

/**
 * The components are defined once, outside of any block, so this is how they learn which block
 * they are in.
 */
const BlockContext = createContext<{ id: string; media: readonly MediaSegment[] }>({ id: '', media: [] });

/** Where the document lies that is shown, for its links to others. */
export const DocumentFolderContext = createContext('');

interface MarkdownBlockProps extends ReadingOptions {
  text: string;
  /**
   * Scope and offset of the block, as `Section` builds it. Code blocks add their own offset, which
   * keeps two in one block apart.
   */
  id: string;
}

/** A paragraph, list, table or piece of code. One that can't be read in time, or at all, stands as it was written. */
export const MarkdownBlock = memo(function MarkdownBlock({ text, id, isModels, grows }: MarkdownBlockProps) {
  const { t } = useI18n();
  const reading = readingOf(text, { isModels, grows });
  const asWritten = <AsWritten text={text} id={id} />;
  if (!reading) return asWritten;
  const { media, remarkPlugins, written } = reading;
  // ReactMarkdown parses while it renders, so its errors reach the boundary and not this function.
  return (
    <ErrorBoundary fallback={() => asWritten}>
      <BlockContext value={{ id, media }}>
        <ReactMarkdown
          remarkPlugins={remarkPlugins}
          remarkRehypeOptions={{ footnoteLabel: t('reading.footnotes') }}
          components={MARKDOWN_COMPONENTS}
          urlTransform={allowedAddress}
        >
          {written}
        </ReactMarkdown>
      </BlockContext>
    </ErrorBoundary>
  );
});

/**
 * Splits off a fence at the very start of the text, so that code still looks like code; all else
 * is plain.
 */
function AsWritten({ text, id }: { text: string; id: string }) {
  // The opening line has to end within 200 characters, or the whole text counts as plain.
  const [opening, fence = '', language = ''] = /^(`{3,}|~{3,}) *([\w+#-]*).*\n/.exec(text.slice(0, 200)) ?? [];
  // In "```ts\na\n```\nb" the opening is 6 long and the closing is found at 7: the code is "a",
  // the rest "b". Without a closing fence the code runs to the end and nothing is left over.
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

/** Windows' own paths look like addresses of an unknown kind. */
const WINDOWS_PATH = /^[a-z]:(?:[\\/]|%5c)/i;

const allowedAddress = (address: string): string =>
  WINDOWS_PATH.test(address) ? address : defaultUrlTransform(address.replace(/^file:\/\/(?=\/[^/])/i, ''));

const MARKDOWN_COMPONENTS: Components = {
  a: ({ id, href, children }) => (
    <Link id={id} href={href}>
      {children}
    </Link>
  ),
  img: ({ src, alt }) =>
    typeof src === 'string' && src ? (
      <MediaSegmentView key={src} token={describeImageSrc(src)} raw={alt || src} />
    ) : null,
  span: function Media({ node, children }) {
    // `data-media` is an index into the block's media. A span without one gives NaN, finds nothing
    // and shows its children.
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
    // Markdown ends code with a line break of its own. Just that one is removed, so blank lines
    // the code ends with remain.
    return (
      <CodeBlock code={text.replace(/\n$/, '')} language={language} blockId={`${id}:${node?.position?.start.offset}`} />
    );
  },
  // `node` is taken out so that it doesn't reach the DOM; `cellStyle` comes last and wins over the
  // cell's own style.
  th: ({ node, ...cell }) => <th {...cell} style={{ ...cell.style, ...cellStyle(node) }} />,
  td: ({ node, ...cell }) => <td {...cell} style={{ ...cell.style, ...cellStyle(node) }} />,
  table: ({ children }) => (
    <div className="table">
      <table>{children}</table>
    </div>
  ),
};

/** A footnote and its mark lead to each other. Other answers have the same names for theirs. */
function showInText(link: HTMLElement, place: string): void {
  // The link's address is percent-encoded while the id isn't, so it is decoded before it is
  // compared.
  const named = link.closest('.prose')?.querySelector(`[id="${CSS.escape(decodeURIComponent(place.slice(1)))}"]`);
  named?.scrollIntoView({ block: 'center' });
}

/** The window itself never goes anywhere. A page that shows web addresses takes the event; else the browser does. */
function Link({ id, href = '', children }: { id?: string; href?: string; children: ReactNode }) {
  const { t } = useI18n();
  const folder = useContext(DocumentFolderContext);
  const isPath = WINDOWS_PATH.test(href);
  // Relative addresses and "#" marks take "https:" from the base and so count as links. An empty
  // or unreadable address gives no protocol and is drawn as mere text.
  const protocol = href && (isPath ? 'https:' : URL.parse(href, 'https://relative.invalid')?.protocol);
  if (protocol !== 'https:' && protocol !== 'http:' && protocol !== 'mailto:') return <span>{children}</span>;

  function follow(event: MouseEvent<HTMLElement>) {
    event.preventDefault();
    if ((event.target as Element).closest('button')) return; // A picture inside of the link has its own click.
    if (href.startsWith('#')) return showInText(event.currentTarget, href);
    const isRelative = !isPath && !URL.canParse(href) && !/^(?:\/|www\.)/i.test(href);
    // Only the folder is encoded, as `href` is an address already: "/work/my docs/" and "b.md"
    // give "/work/my%20docs/b.md".
    const address = isRelative && folder ? `${encodeURI(folder).replace(/\/$/, '')}/${href}` : href;
    if (protocol !== 'mailto:' && raise('web-preview:navigate', address)) return;
    // "C:/a" parses as a URL with the scheme "c:", hence the separate check for paths.
    if (!isPath && URL.canParse(href)) void window.ostrelAPI.openExternal(href);
    else toast(t('panels.cannotOpenFile'), { tone: 'bad' });
  }
  return (
    <a id={id} href={href} data-tip={href.startsWith('#') ? undefined : href} onClick={follow}>
      {children}
    </a>
  );
}
