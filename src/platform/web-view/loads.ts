import type { PageTarget } from '../browser/page-target.ts';
import type { WebViewOptions } from '../types.ts';

const BLANK = 'about:blank';
/** So long may a page be too busy to be left. */
const YIELDS_WITHIN_MS = 4000;

/** Tells how a page loads and where it is, and moves it through its history. */
export function followLoads(page: PageTarget, { allows, onEvent }: WebViewOptions) {
  const documents = new Map<string, { url: string; mainFrame: boolean }>();
  let address = '';
  let isLoading = false;
  let overdue: NodeJS.Timeout | undefined;
  void page.closed.then(() => clearTimeout(overdue));

  /** A document of the same site comes in the old one's process, and so never while a script loops there. */
  function leaveFor(url: string, ...how: Parameters<PageTarget['tell']>): void {
    clearTimeout(overdue);
    const timer = setTimeout(() => onEvent({ type: 'stuck', url }), YIELDS_WITHIN_MS);
    overdue = timer;
    // While a document is on its way the browser holds questions back, and a slow server would look like a loop.
    const stopped = isLoading ? page.send('Page.stopLoading').catch(() => {}) : Promise.resolve();
    void stopped.then(() => {
      page.send('Runtime.evaluate', { expression: '0' }).then(
        () => clearTimeout(timer),
        () => {}, // The browser withdraws the question once it has the new document, which may yet never arrive.
      );
      page.tell(...how);
    });
  }

  /** The entry that lies so many steps away. The blank page that every view begins with is none. */
  async function neighbours(): Promise<(steps: number) => { id: number; url: string } | undefined> {
    const { currentIndex, entries } = await page.send('Page.getNavigationHistory');
    return (steps) => (entries[currentIndex + steps]?.url === BLANK ? undefined : entries[currentIndex + steps]);
  }

  function tellHistory(): void {
    neighbours().then(
      (entry) => onEvent({ type: 'history', canGoBack: Boolean(entry(-1)), canGoForward: Boolean(entry(1)) }),
      () => {}, // Between two documents it has no answer; the end of the load asks again.
    );
  }

  function arrived(url: string, inPage: boolean): void {
    if (url === BLANK) return;
    address = url;
    if (!inPage) clearTimeout(overdue);
    if (inPage || allows(url)) onEvent({ type: 'navigated', url, inPage });
    else {
      // It came without being fetched, and so past the guard.
      page.tell('Page.navigate', { url: BLANK });
      onEvent({ type: 'refused', url });
    }
    tellHistory();
  }

  page.on(({ method, params }) => {
    const isTop = params.frameId === page.id;
    if (method === 'Page.frameStartedLoading' && isTop) {
      isLoading = true;
      onEvent({ type: 'loading' });
    } else if (method === 'Page.frameStoppedLoading' && isTop) {
      isLoading = false;
      onEvent({ type: 'stopped' });
      tellHistory();
    } else if (method === 'Page.domContentEventFired') onEvent({ type: 'ready' });
    else if (method === 'Page.navigatedWithinDocument' && isTop) arrived(params.url, true);
    else if (method === 'Page.frameNavigated' && params.frame.id === page.id) {
      const { unreachableUrl, url, urlFragment = '' } = params.frame;
      arrived(unreachableUrl ?? url + urlFragment, false);
    } else if (method === 'Network.requestWillBeSent' && params.type === 'Document') {
      documents.set(params.requestId, { url: params.request.url, mainFrame: isTop });
    } else if (method === 'Network.loadingFinished') documents.delete(params.requestId);
    else if (method === 'Network.loadingFailed') {
      const failed = documents.get(params.requestId);
      documents.delete(params.requestId);
      const description = params.errorText.replace('net::', '');
      if (failed) onEvent({ type: 'failed', ...failed, description, aborted: description === 'ERR_ABORTED' });
    }
  });

  return {
    navigate(url: string): void {
      if (allows(url)) leaveFor(url, 'Page.navigate', { url });
      else onEvent({ type: 'refused', url });
    },
    reload: () => leaveFor(address, 'Page.reload'),
    go(steps: number): void {
      neighbours().then(
        (entry) => {
          const target = entry(steps);
          if (target) leaveFor(target.url, 'Page.navigateToHistoryEntry', { entryId: target.id });
        },
        () => {}, // It is on its way elsewhere.
      );
    },
  };
}
