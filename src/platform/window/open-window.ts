import type { Host } from '../browser/host.ts';
import { ORIGIN } from '../browser/origin.ts';
import type { AppWindow, WindowOptions } from '../types.ts';
import { raiseWindow } from './bounds.ts';
import { consoleLine } from './console-lines.ts';
import { followDocument } from './current-document.ts';
import { createEmitter, type Emitter } from './events.ts';
import { NOTICE_POLICY, noticePage } from './notice.ts';
import { preloadSource } from './preload.ts';
import type { Registry } from './requests.ts';

/** A window of the application with what only this layer may touch. */
export interface OpenWindow extends AppWindow {
  readonly host: Promise<Host>;
  readonly emit: Emitter['emit'];
  focused: boolean;
  /** The browser's window is gone. */
  end(): void;
}

interface OpenOptions extends WindowOptions {
  host: Promise<Host>;
  preload: string;
  registry: Registry;
  platform: NodeJS.Platform;
}

const PAGE = '/index.html';

let windows = 0;

/** Loads our page into the browser's window and keeps its state. The window can be used at once; it fills later. */
export function openWindow(options: OpenOptions): OpenWindow {
  const { on, emit } = createEmitter();
  let closed = false;
  let shown = false;
  /** The latest one. */
  let navigation: symbol | undefined;

  const window: OpenWindow = {
    id: ++windows,
    host: options.host,
    focused: false,
    get closed() {
      return closed;
    },
    on,
    emit,
    end() {
      closed = true;
      document.leave();
      emit('closed');
    },
    activate() {
      // The window may close meanwhile: then there is nothing to raise.
      const covered = options.platform === 'win32' && !window.focused;
      options.host.then((host) => raiseWindow(host, covered)).catch(() => {});
    },
    askToClose() {
      options.host.then(({ page }) => page.tell('Page.close')).catch(() => {}); // as above
    },
    send: (channel, ...values) => document.loaded?.send(channel, ...values) ?? false,
    toggleDevTools() {
      options.host.then(toggleDevTools).catch(() => {}); // as above
    },
    reload() {
      options.host.then((host) => (shown ? host.page.tell('Page.reload') : startAgain(host))).catch(() => {}); // as above
    },
    explain(notice) {
      function show(host: Host): Promise<void> | void {
        // Once in place of the page itself, so that any reload leads back to that.
        const body = noticePage(notice, options.query);
        host.origin.offer({ body, type: 'text/html; charset=utf-8', policy: NOTICE_POLICY }, PAGE);
        if (!shown) return startAgain(host);
        host.page.tell('Page.navigate', { url: addressOf(options.query) });
      }
      options.host.then(show).catch(() => {}); // as above
    },
  };
  const document = followDocument(window, options.registry);

  function follow(host: Host): void {
    const { page, browser } = host;

    page.on((event) => {
      const { method, params } = event;
      document.follow(host, event);
      const line = consoleLine(event, (context) => document.isTopFrame(host, context));
      if (line) emit('console', line);
      // A page that holds back its closing asks in its own words; the browser's would speak of leaving a site.
      if (method === 'Page.javascriptDialogOpening' && params.type === 'beforeunload')
        page.tell('Page.handleJavaScriptDialog', { accept: false });
      if (!document.loaded) return;
      const leaves = method === 'Page.frameStartedNavigating' && !/sameDocument$/i.test(params.navigationType);
      if (leaves && params.frameId === page.id) emit('left');
      if (method !== 'Page.lifecycleEvent') return;
      // A page without content never paints, but it loads.
      if (!shown && (params.name === 'firstPaint' || params.name === 'load')) {
        shown = true;
        emit('ready');
      }
      if (params.frameId === page.id && params.name === 'load') emit('loaded');
    });
    browser.on(({ method, params }) => {
      if (method !== 'Target.targetCrashed' || params.targetId !== page.id) return;
      document.leave();
      emit('crashed', params.status, params.errorCode);
    });
  }

  async function load(host: Host): Promise<void> {
    const { page, origin, armed } = host;
    origin.policy = options.policy;
    follow(host);
    const { preload: script, args, platform } = options;
    const source = preloadSource({ script, args, platform });
    // The browser makes room for the page meanwhile.
    origin.ready = Promise.all([armed, page.prepare('Page.addScriptToEvaluateOnNewDocument', { source })]);
    await Promise.all([navigate(host), origin.ready]);
  }

  /** The empty page and ours have a process each. That of ours may die before it takes the other's place. */
  async function navigate({ page }: Host): Promise<void> {
    const own = Symbol();
    navigation = own;
    const { errorText } = await page.send('Page.navigate', { url: addressOf(options.query) });
    if (!errorText) await endOfLoading(page);
    else if (errorText !== 'net::ERR_ABORTED' && navigation === own) return emit('loadFailed', -2, errorText);
    await page.send('Page.getNavigationHistory'); // fails when the window was closed
    if (navigation === own && !shown) emit('crashed', 'aborted', -3);
  }

  /**
   * For a page that crashed before it was shown. The next one hears nothing before it stands there, and ours isn't handed
   * over before it has heard all: so an empty one comes first.
   */
  async function startAgain(host: Host): Promise<void> {
    const own = Symbol();
    navigation = own;
    await Promise.all([host.page.send('Page.navigate', { url: 'about:blank' }), host.origin.ready]);
    if (navigation === own) await navigate(host);
  }

  // Fails only when the window closes meanwhile; a failed start is reported by whoever started the browser.
  options.host.then(load).catch(() => {});
  return window;
}

/** Comes after the page has loaded. Where none has, its process died with the document in hand, and nothing else tells. */
function endOfLoading(page: Host['page']): Promise<void> {
  return new Promise((resolve) => {
    const off = page.on(({ method, params }) => {
      if (method !== 'Page.frameStoppedLoading' || params.frameId !== page.id) return;
      off();
      resolve();
    });
  });
}

function addressOf(query: WindowOptions['query']): string {
  const values = new URLSearchParams(query).toString();
  return `${ORIGIN}${PAGE}${values && `?${values}`}`;
}

async function toggleDevTools({ browser, page }: Host): Promise<void> {
  const { targetId } = await browser.send('Target.getDevToolsTarget', { targetId: page.id });
  if (targetId) await browser.send('Target.closeTarget', { targetId });
  else await browser.send('Target.openDevTools', { targetId: page.id });
}
