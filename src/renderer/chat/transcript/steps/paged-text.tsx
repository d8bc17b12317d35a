/*
 * Shows a long text page by page, with a title, a copy button and, where there may be more pages,
 * buttons to turn them. The pages come from one of two hooks, for text held here in full or for
 * stored text of which only the first page is at hand. Both give the same `TextPages`, so a single
 * component draws either.
 */
import type { HistoryContentRef } from '../../../../shared/history/items.ts';
import { useI18n } from '../../../i18n/index.ts';
import { CopyButton, IconButton } from '../../../ui/index.ts';
import { PlainText } from '../markdown/plain-text.tsx';
import { type TextPages, useInlinePages, useStoredPages } from './use-text-pages.ts';

interface PagedHistoryTextProps {
  title: string;
  /** With `contentRef`, only its first page. */
  text: string;
  emptyText: string;
  /** For another one, mount it anew. */
  contentRef?: HistoryContentRef;
}

/** A tool's output or arguments, never more than a page at a time. */
export function PagedHistoryText({ contentRef, ...props }: PagedHistoryTextProps) {
  // Two components rather than a condition around the hooks, which must not change between
  // renders. If a reference appears or goes, the other one is mounted and starts afresh.
  return contentRef ? <Persisted {...props} contentRef={contentRef} /> : <Inline {...props} />;
}

function Inline(props: PagedHistoryTextProps) {
  return <Page {...props} pages={useInlinePages(props.text)} />;
}

function Persisted(props: Required<PagedHistoryTextProps>) {
  return <Page {...props} pages={useStoredPages(props.text, props.contentRef)} />;
}

function Page({ title, emptyText, pages }: PagedHistoryTextProps & { pages: TextPages }) {
  const { t } = useI18n();
  // `text` is the current page, and that is also what the copy button takes. `count` may be
  // lacking: the footer is then shown too, and reads "1" instead of "1 / 3".
  const { text, index, count, hasMore, state } = pages;
  // Not `disabled`: whoever turns pages by keyboard would lose the focus.
  const turn = (to: number, possible: boolean) => ({
    'aria-disabled': !possible || state === 'loading',
    // `aria-disabled` doesn't stop a click, so the same conditions are tested here again; no page
    // is asked for while another is loading.
    onClick: () => possible && state !== 'loading' && pages.goTo(to),
  });
  // The text block is keyed by the page, so a new page gets a new element and begins at its top
  // instead of where the last one was scrolled to.
  return (
    <div className="block">
      <header>
        <span className="fill cut">{title}</span>
        {text && <CopyButton text={text} />}
      </header>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: long output scrolls by keyboard too. */}
      <pre tabIndex={0} key={index}>
        <PlainText text={text || emptyText} />
      </pre>
      {count !== 1 && (
        <footer className="pages">
          <IconButton icon="next" label={t('common.back')} {...turn(index - 1, index > 0)} />
          <span className="num soft" role="status">
            {state === 'loading' ? '…' : [index + 1, count].filter(Boolean).join(' / ')}
          </span>
          <IconButton icon="next" label={t('common.showMore')} {...turn(index + 1, hasMore)} />
          {state === 'failed' && (
            <span className="note bad" role="alert">
              {t('common.errorMessage')}
            </span>
          )}
        </footer>
      )}
    </div>
  );
}
