import type { PageDialog, ViewCommand, ViewEvent, ViewSize } from '../../../shared/web-view.ts';
import { createStore, withChanges } from '../../store.ts';
import {
  CANCEL_MARKER,
  INSPECTOR_CLEANUP,
  INSPECTOR_SCRIPT,
  type InspectResult,
  parseInspectResult,
  RESULT_MARKER,
} from './inspector.ts';

interface PreviewState {
  currentUrl: string;
  inputUrl: string;
  isLoading: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
  isInspecting: boolean;
  isDomReady: boolean;
  loadError: { url: string; description: string } | null;
  /** An address that the preview may not show. */
  refused: string | null;
  /** The page or its browser has ended; reloading starts them again. */
  gone: boolean;
  dialog: PageDialog | null;
  cursor: string;
}

/** However often a page reloads itself or fails to load a frame, it doesn't push the rest out of the log. */
const MOST_LINES_A_MINUTE = 100;
const LONGEST_LINE = 2500;

export type Preview = ReturnType<typeof createPreview>;

/** One previewed page and what its panel shows of it. The first `navigate` opens it. */
export function createPreview(onInspectElement: (result: InspectResult) => void) {
  const store = createStore<PreviewState>({
    currentUrl: '',
    inputUrl: '',
    isLoading: false,
    canGoBack: false,
    canGoForward: false,
    isInspecting: false,
    isDomReady: false,
    loadError: null,
    refused: null,
    gone: false,
    dialog: null,
    cursor: 'default',
  });
  const screen: { draw?(jpeg: string): Promise<void> } = {};
  let view: ReturnType<typeof window.ostrelAPI.openWebPreview> | undefined;
  let size: ViewSize | null = null;

  const send = (command: ViewCommand) => view?.send(command);

  let logged = { since: Number.NEGATIVE_INFINITY, lines: 0 };
  function log(level: 'info' | 'warn', line: string): void {
    if (performance.now() - logged.since >= 60_000) logged = { since: performance.now(), lines: 0 };
    if (++logged.lines <= MOST_LINES_A_MINUTE) console[level](line.slice(0, LONGEST_LINE));
  }

  function change(next: Partial<PreviewState>): void {
    const before = store.get();
    const now = withChanges(before, next);
    store.set(now);
    const picking = ({ isInspecting, isDomReady }: PreviewState) => isInspecting && isDomReady;
    if (picking(now) !== picking(before))
      send({ type: 'run', script: picking(now) ? INSPECTOR_SCRIPT : INSPECTOR_CLEANUP });
  }

  function onConsole({ message, source, line, isolated }: Extract<ViewEvent, { type: 'console' }>): void {
    const isResult = message.startsWith(RESULT_MARKER);
    if (!isResult && message !== CANCEL_MARKER) log('info', `[WEBVIEW CONSOLE] ${message} (${source}:${line})`);
    else if (isolated && store.get().isInspecting) {
      change({ isInspecting: false });
      const result = isResult && parseInspectResult(message.slice(RESULT_MARKER.length));
      if (result) onInspectElement(result);
    }
  }

  function hear(event: ViewEvent): void {
    switch (event.type) {
      case 'picture':
        void Promise.allSettled([screen.draw?.(event.jpeg)]).then(() => send({ type: 'drawn' }));
        break;
      case 'loading':
        change({ isLoading: true, isInspecting: false, loadError: null });
        break;
      case 'stopped':
        change({ isLoading: false });
        break;
      case 'ready':
        change({ isDomReady: true });
        break;
      case 'navigated': {
        // A move inside the page keeps its document, which never reports ready again.
        const anew = !event.inPage && { isDomReady: false, refused: null };
        change({ currentUrl: event.url, inputUrl: event.url, isInspecting: false, ...anew });
        break;
      }
      case 'history':
        change({ canGoBack: event.canGoBack, canGoForward: event.canGoForward });
        break;
      case 'failed':
        log('warn', `[WEBVIEW ERROR] Failed to load: ${event.url}, Description: ${event.description}`);
        if (event.mainFrame && !event.aborted)
          change({ loadError: { url: event.url, description: event.description } });
        break;
      case 'refused':
        change({ refused: event.url, isLoading: false });
        break;
      case 'stuck':
        close();
        change({ dialog: null, canGoBack: false, canGoForward: false });
        navigate(event.url || store.get().currentUrl);
        break;
      case 'console':
        onConsole(event);
        break;
      case 'dialog':
        change({ dialog: event.dialog });
        break;
      case 'cursor':
        change({ cursor: event.cursor });
        break;
      case 'copied':
        void window.ostrelAPI.copyToClipboard(event.text);
        break;
      case 'gone':
        close();
        change({
          gone: true,
          isLoading: false,
          isInspecting: false,
          dialog: null,
          canGoBack: false,
          canGoForward: false,
        });
    }
  }

  function navigate(url: string): void {
    if (!view) {
      view = window.ostrelAPI.openWebPreview(window.devicePixelRatio, hear);
      send({ type: 'show', size });
    }
    change({ currentUrl: store.get().currentUrl || url, inputUrl: url, isLoading: true, refused: null, gone: false });
    send({ type: 'navigate', url });
  }

  function close(): void {
    view?.close();
    view = undefined;
  }

  return {
    store,
    screen,
    send,
    change,
    navigate,
    close,
    reload: () => (view ? send({ type: 'reload' }) : navigate(store.get().currentUrl)),
    show(next: ViewSize | null): void {
      size = next;
      send({ type: 'show', size });
    },
  };
}
