/**
 * Web pages beside a chat. They run in a second, headless browser, which starts with the first panel and ends with the
 * last.
 *
 * - Documents pass its guard as they are fetched. `mailto:` and the like are never fetched: its profile blocks them.
 * - A page that loops can't be left: its view is replaced by a new one.
 */
import type { ViewCommand } from '../../shared/web-view.ts';
import type { PageTarget } from '../browser/page-target.ts';
import type { App, WebView, WebViewOptions, WebViews } from '../types.ts';
import { startViewBrowser, type ViewBrowser } from './browser.ts';
import { driveView } from './view.ts';

type Surroundings = Pick<App, 'userData'> & { switches: ReadonlyMap<string, string | undefined> };

/** Web pages as pictures. Their browser costs hundreds of megabytes: it starts with the first view and ends with the last. */
export function createWebViews(app: Surroundings): WebViews {
  const views = new Map<WebView, WebViewOptions & { page?: PageTarget }>();
  let running: Promise<ViewBrowser> | undefined;
  /** The end of the last browser, with its cookies: they last as long as the application runs. */
  let lastEnded = Promise.resolve<object[]>([]);

  function allowsDocument(address: string, frame: string): boolean {
    const all = [...views.values()];
    const view = all.find(({ page }) => page?.id === frame);
    if (!view) return all.length > 0 && all.every(({ allows }) => allows(address)); // A frame inside some page.
    if (view.allows(address)) return true;
    view.onEvent({ type: 'refused', url: address });
    return false;
  }

  function start(scale: number): Promise<ViewBrowser> {
    const { userData, switches } = app;
    const started = lastEnded.then((cookies) =>
      startViewBrowser({ userData, switches, scale, cookies, allowsDocument }),
    );
    const forget = () => {
      if (running === started) running = undefined;
    };
    started.then(({ ended }) => ended).then(forget, forget);
    return started;
  }

  function endBrowser(): void {
    if (running) lastEnded = running.then((browser) => browser.close()).catch(() => []); // It never started.
    running = undefined;
  }

  function open(options: WebViewOptions): WebView {
    const entry: WebViewOptions & { page?: PageTarget } = {
      ...options,
      onEvent: (event) => views.has(view) && options.onEvent(event),
    };
    running ??= start(options.scale);
    const closed = Promise.withResolvers<void>();
    const ready = running.then(async (browser) => {
      const page = await browser.openPage();
      entry.page = page;
      void closed.promise.then(() => browser.closePage(page));
      page.closed.then(() => entry.onEvent({ type: 'gone' }));
      return driveView(page, entry);
    });
    ready.catch((error) => {
      if (views.has(view)) console.error('[platform] No web view:', error);
      entry.onEvent({ type: 'gone' });
    });
    const view: WebView = {
      // Commands keep their order while the page is made. Its failure was told above.
      send: (command: ViewCommand) =>
        void ready.then(
          (obey) => obey(command),
          () => {},
        ),
      close() {
        if (!views.delete(view)) return;
        closed.resolve();
        if (views.size === 0) endBrowser();
      },
    };
    views.set(view, entry);
    return view;
  }

  return {
    open,
    async closeAll() {
      for (const view of [...views.keys()]) view.close();
      await lastEnded;
    },
  };
}
