/*
 * Opens the application's window and turns its events into stage notes, log lines and calls to the
 * parts it was given. One set of variables tracks the current window, whether it has been shown,
 * and whether somebody asked for it too early; `ready` makes up for such a request. After a crash
 * the page is loaded again, unless it died soon after the last crash: then the window explains
 * itself instead.
 */
import type { AppWindow, Platform } from '../../platform/types.ts';
import { t } from '../../shared/i18n/index.ts';
import { forwardRendererChatTabsDiagnostic, forwardRendererSessionRouteDiagnostic } from '../diagnostics/index.ts';
import { CONTENT_POLICY } from './content-policy.ts';
import { getAppLocale } from './locale.ts';
import type { StageLog } from './stages.ts';

/** A page that lives no longer than this after it was loaded again would only die for ever. */
const DIES_AGAIN_MS = 15_000;

interface MainWindowParts {
  platform: Pick<Platform, 'windows'>;
  stages: StageLog;
  pageArguments(): Record<string, string | boolean>;
  openExternalUrl(address: string): void;
  onShown(): void;
  /** The application's page has loaded for the first time in its window; never the recovery screen. */
  onLoaded(): void;
  onFocused(): void;
}

const devToolsWanted = () => [process.env.OSTREL_OPEN_DEVTOOLS, process.env.OSTREL_DESKTOP_OPEN_DEVTOOLS].includes('1');

/** The application's one window: makes it, and brings it to the front as soon as there is something to see. */
export function createMainWindow(parts: MainWindowParts) {
  const { platform, stages, pageArguments, openExternalUrl, onShown, onLoaded, onFocused } = parts;
  let window: AppWindow | undefined;
  let shown = false;
  let activationPending = false;
  // Makes the time since the last crash infinite for the first one, so that one leads to a reload.
  let loadedAgainAt = Number.NEGATIVE_INFINITY;

  function activateMainWindow(): boolean {
    // A request that comes before `ready` is remembered and answered with false. The `ready`
    // handler calls this again once `shown` is true, which clears the flag.
    activationPending = !window || !shown;
    if (!activationPending) window?.activate();
    return !activationPending;
  }

  /** `restricted` shows the recovery screen and nothing of the application. */
  function createWindow(restricted: boolean): void {
    stages.enter('window-create-enter');
    shown = false;
    const opened = platform.windows.open({
      args: pageArguments(),
      policy: CONTENT_POLICY,
      ...(restricted && { query: { 'account-recovery': '1' } }),
    });
    window = opened;
    stages.enter('window-create-return');

    opened.on('ready', () => {
      stages.note('ready-to-show-enter');
      shown = true;
      stages.note('window-shown');
      if (activationPending) activateMainWindow();
      onShown();
    });
    // Unsubscribes at the first load, so a reload after a crash doesn't run `onLoaded` or toggle
    // the developer tools a second time.
    const stopWaiting = opened.on('loaded', () => {
      stopWaiting();
      stages.note('did-finish-load');
      if (!restricted) onLoaded();
      if (devToolsWanted()) opened.toggleDevTools();
    });
    opened.on('closed', () => {
      // From here `getMainWindow` returns undefined, which lets a later activation make a new
      // window.
      window = undefined;
      shown = false;
    });
    opened.on('crashed', (reason, code) => {
      stages.fail('renderer-gone');
      console.error('[CRASH] Renderer process gone:', reason, code);
      // After a crash at 100,000 ms, one at 110,000 is only 10,000 later and gets the explanation;
      // one at 116,000 would get a reload. The time is taken at each crash, whichever way it is
      // handled.
      const diesAgain = performance.now() - loadedAgainAt < DIES_AGAIN_MS;
      loadedAgainAt = performance.now();
      if (!diesAgain) return opened.reload();
      const say = <Name extends string>(name: Name) => t(`desktop.pageDied.${name}`, getAppLocale());
      opened.explain({ title: say('title'), text: say('text'), again: say('again') });
    });
    opened.on('console', (entry) => {
      const { level, text, source, line } = entry;
      // Diagnostics are taken from the main frame alone, while errors from other frames still
      // reach the log below.
      if (entry.mainFrame) {
        void forwardRendererSessionRouteDiagnostic(entry);
        forwardRendererChatTabsDiagnostic(entry);
      }
      if (level !== 'error') return;
      stages.fail('renderer-error');
      console.error(`[RENDERER ERROR] ${text} (${source}:${line})`);
    });
    opened.on('loadFailed', (code, text) => {
      stages.fail('load-failed');
      console.error('[LOAD FAIL]', code, text);
    });
    if (!restricted) opened.on('focused', onFocused);
    opened.on('outside', openExternalUrl);
  }

  return { createWindow, activateMainWindow, getMainWindow: () => window };
}
