import { useMemo, useState } from 'react';
import type { HistoryContentRef } from '../../../../shared/history/items.ts';
import {
  HISTORY_CONTENT_PAGE_CHARS,
  type HistoryContentPage,
  takeHistoryContentPage,
} from '../../../../shared/history/pages.ts';
import { useLatest } from '../../../use-latest.ts';

const HISTORY_PAGE_CACHE_SIZE = 4;

export interface TextPages {
  text: string;
  index: number;
  /** Not known of a stored text. */
  count?: number;
  hasMore: boolean;
  state?: 'loading' | 'failed';
  goTo(index: number): void;
}

/** The pages of a text that is there as a whole. */
export function useInlinePages(text: string): TextPages {
  const [wanted, goTo] = useState(0);
  const count = useMemo(() => {
    const codePoints = text.length - (text.match(/[\u{10000}-\u{10ffff}]/gu)?.length ?? 0);
    return Math.max(1, Math.ceil(codePoints / HISTORY_CONTENT_PAGE_CHARS));
  }, [text]);
  const index = Math.min(wanted, count - 1);
  const page = useMemo(() => takeHistoryContentPage(text, index * HISTORY_CONTENT_PAGE_CHARS), [text, index]);
  return { ...page, index, count, goTo };
}

/** The pages of a stored text, of which the first is at hand. A few are kept, the others fetched when asked for. */
export function useStoredPages(first: string, contentRef: HistoryContentRef): TextPages {
  const [shown, setShown] = useState({ index: 0, page: { text: first, offset: 0, hasMore: true } });
  const [state, setState] = useState<TextPages['state']>();
  const [cache] = useState(() => new Map<number, HistoryContentPage>([[0, shown.page]]));
  const begin = useLatest();

  async function goTo(index: number) {
    const isNewest = begin();
    let page = cache.get(index);
    if (!page) {
      setState('loading');
      const asked = window.ostrelAPI.getSessionMessageContentPage(contentRef, index * HISTORY_CONTENT_PAGE_CHARS);
      page = await asked.catch(() => undefined); // The user reads the same, whatever the cause.
      if (!isNewest()) return;
    }
    setState(page ? undefined : 'failed');
    if (!page) return;
    cache.delete(index); // Insertion order says which page was read longest ago.
    cache.set(index, page);
    const [oldest = 0] = cache.keys();
    if (cache.size > HISTORY_PAGE_CACHE_SIZE) cache.delete(oldest);
    setShown({ index, page });
  }

  return { ...shown.page, index: shown.index, state, goTo };
}
