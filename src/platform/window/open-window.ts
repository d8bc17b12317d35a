import type { Host } from '../browser/host.ts';
import { ORIGIN } from '../browser/origin.ts';
import type { BrowserEvent } from '../browser/pipe.ts';
import type { AppWindow, WindowOptions } from '../types.ts';
import { BINDING, RECEIVER } from '../wire/messages.ts';
import { raiseWindow } from './bounds.ts';
import { consoleLine } from './console-lines.ts';
import { createEmitter, type Emitter } from './events.ts';
import { createPageDocument, type PageDocument } from './page-document.ts';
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

let windows = 0;
let documents = 0;

/** Loads our page into the browser's window and keeps its state. The window can be used at once; it fills later. */
export function openWindow(options: OpenOptions): OpenWindow {
  const { on, emit } = createEmitter();
  let closed = false;
  let document: (PageDocument & { context: number }) | undefined;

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
      leaveDocument();
      emit('closed');
    },
    activate() {
      // The window may close meanwhile: then there is nothing to raise.
      options.host.then(raiseWindow).catch(() => {});
    },
    send: (channel, ...values) => document?.send(channel, ...values) ?? false,
    toggleDevTools() {
      options.host.then(toggleDevTools).catch(() => {}); // as above
    },
    reload() {
      options.host.then(({ page }) => page.tell('Page.reload')).catch(() => {}); // as above
    },
  };

  function leaveDocument(): void {
    document?.end();
    document = undefined;
  }

  function enterDocument({ page, origin }: Host, context: number): void {
    leaveDocument();
    const entered = createPageDocument({
      window,
      number: ++documents,
      registry: options.registry,
      deliver: (text) =>
        page.tell('Runtime.callFunctionOn', {
          functionDeclaration: `text => ${RECEIVER}.receive(text)`,
          executionContextId: context,
          arguments: [{ value: text }],
        }),
      offer: (body) => origin.offer({ body, type: 'text/plain; charset=utf-8' }),
    });
    document = Object.assign(entered, { context });
  }

  function follow(host: Host): void {
    const { page, browser } = host;
    const contexts = new Map<number, string>();
    let shown = false;

    function onPageEvent(event: BrowserEvent): void {
      const { method, params } = event;
      switch (method) {
        case 'Runtime.executionContextCreated': {
          const { id, origin, auxData } = params.context;
          contexts.set(id, auxData.frameId);
          // Only the top frame's own world on our own page is the application.
          if (auxData.isDefault && auxData.frameId === page.id && origin === ORIGIN) enterDocument(host, id);
          break;
        }
        case 'Runtime.executionContextDestroyed':
          contexts.delete(params.executionContextId);
          if (document?.context === params.executionContextId) leaveDocument();
          break;
        case 'Runtime.executionContextsCleared':
          contexts.clear();
          leaveDocument();
          break;
        case 'Runtime.bindingCalled':
          if (params.name === BINDING && document?.context === params.executionContextId) {
            document?.receive(params.payload);
          }
          break;
        case 'Page.frameStartedNavigating':
          if (params.frameId === page.id && document) emit('left');
          break;
        case 'Page.lifecycleEvent':
          // A page without content never paints, but it loads.
          if (document && !shown && (params.name === 'firstPaint' || params.name === 'load')) {
            shown = true;
            emit('ready');
          }
          if (document && params.frameId === page.id && params.name === 'load') emit('loaded');
          break;
        default: {
          const line = consoleLine(event, (context) => contexts.get(context) === page.id);
          if (line) emit('console', line);
        }
      }
    }

    page.on(onPageEvent);
    browser.on(({ method, params }) => {
      if (method !== 'Target.targetCrashed' || params.targetId !== page.id) return;
      leaveDocument();
      emit('crashed', params.status, params.errorCode);
    });
  }

  async function load(host: Host): Promise<void> {
    const { page, origin, armed } = host;
    origin.policy = options.policy;
    follow(host);
    const { preload: script, args, platform } = options;
    const source = preloadSource({ script, args, platform });
    await Promise.all([armed, page.send('Page.addScriptToEvaluateOnNewDocument', { source })]);
    const query = new URLSearchParams(options.query).toString();
    const { errorText } = await page.send('Page.navigate', { url: `${ORIGIN}/index.html${query && `?${query}`}` });
    if (errorText) emit('loadFailed', errorText === 'net::ERR_ABORTED' ? -3 : -2, errorText);
  }

  // Fails only when the window closes meanwhile; a failed start is reported by whoever started the browser.
  options.host.then(load).catch(() => {});
  return window;
}

async function toggleDevTools({ browser, page }: Host): Promise<void> {
  const { targetId } = await browser.send('Target.getDevToolsTarget', { targetId: page.id });
  if (targetId) await browser.send('Target.closeTarget', { targetId });
  else await browser.send('Target.openDevTools', { targetId: page.id });
}
