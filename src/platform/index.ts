/*
 * Joins browser, window, dialogs, menus and secrets into the one object the application works
 * with, and decides what the user is told when the browser doesn't start. The parts need each
 * other in a circle: `app` starts and closes the browser through `owner`, and `owner` reports
 * closed windows to `app`. This works because `hostOf` and the callbacks given to `app` read
 * `owner` only when they are called, so none of them may run before `owner` is set further down.
 */
import { systemLocale, t } from '../shared/i18n/index.ts';
import { holdFiles } from './browser/held-files.ts';
import { BrowserEnded, BrowserForbidden, BrowserTooOld, type Host } from './browser/host.ts';
import { rememberLook } from './browser/last-look.ts';
import { NoBrowser, startMainBrowser } from './browser/main-browser.ts';
import { createDialogs } from './dialogs/index.ts';
import { createApp } from './life/app.ts';
import { createSecrets, keyFromKeyring } from './secrets/index.ts';
import { createSystem } from './system/index.ts';
import type { AppWindow, Platform, PlatformOptions } from './types.ts';
import { createWebViews } from './web-view/index.ts';
import { createMenus } from './window/menus.ts';
import { listenToPage } from './window/own-channels.ts';
import { createRegistry } from './window/requests.ts';
import { createWindows } from './window/windows.ts';

export { predecessorGone } from './life/successor.ts';

/** The secure storage alone, for a process that shows nothing. */
export const createKeyringSecrets = () => createSecrets(keyFromKeyring);

const startFailed = <Name extends string>(name: Name) => t(`desktop.startFailed.${name}`, systemLocale());

/** The desktop for one process. Nothing is touched before `app.takeInstance` and `app.start`. */
export function createPlatform(options: PlatformOptions): Platform {
  const headless = process.env.QUORVEL_HEADLESS === '1';
  const registry = createRegistry();
  const secrets = createKeyringSecrets();
  /** There is one window at a time: another one can only be closed. */
  const hostOf = (window?: AppWindow) => {
    const current = owner.current();
    // A window that isn't the current one gets null, not the host of the current one, so its
    // dialogs count as cancelled instead of appearing over another window.
    return current && (!window || window === current) ? current.host : null;
  };
  const dialogs = createDialogs({ title: options.window.title, hostOf, headless });
  const menus = createMenus(hostOf);

  const app = createApp(options, {
    startBrowser() {
      owner.prepare();
      // Not awaited: a failure is logged and doesn't hold up the start.
      if (options.packaged)
        holdFiles(options.interfaceFolder).catch((error) => console.warn('[platform] Interface not held:', error));
    },
    closeBrowser: () => owner.close(),
    openSecrets: secrets.open,
  });

  async function startHost(): Promise<Host> {
    let output = '';
    try {
      const host = await startMainBrowser({
        userData: app.userData,
        shape: options.window,
        interfaceFolder: options.interfaceFolder,
        switches: app.switches,
        headless,
        // A function, because `quitting` changes later; its value at this point would stay as it
        // is now.
        quitting: () => app.quitting,
        onOutside: (address) => owner.current()?.emit('outside', address),
        onErrorOutput(text) {
          // Only the last 2000 characters are kept for the log, so the text doesn't grow for as
          // long as the browser runs.
          output = (output + text).slice(-2000);
          const gpu = /GPU process exited unexpectedly: exit_code=(-?\d+)/.exec(text);
          if (gpu) app.childGone({ type: 'GPU', exitCode: Number(gpu[1]) });
        },
      });
      host.armed.catch((error) => {
        if (error instanceof BrowserTooOld) explainFailedStart(error, output); // else the window closed meanwhile
      });
      void host.browser.ended.then((code) => {
        if (code !== 0) console.error('[platform] The browser failed:', code ?? 'killed', output);
      });
      return host;
    } catch (error) {
      explainFailedStart(error as Error, output);
      throw error;
    }
  }

  function explainFailedStart(error: Error, output: string): void {
    if (error instanceof NoBrowser || error instanceof BrowserTooOld) {
      dialogs.error(startFailed('title'), startFailed('noBrowser'));
      // Ends the process right here without going through `quit`, so the cases below don't apply
      // to these two errors.
      app.exit(1);
    }
    // Code 0 means that the browser left without an error. Unless the error is marked `silent`,
    // this is taken for the user closing the window. A silent one is reported as `browserLeaves`,
    // and what remains as `forbidden` or `noWindow`.
    const left = error instanceof BrowserEnded && error.code === 0;
    if (app.quitting || (left && !error.silent)) {
      app.allWindowsClosed(); // the user was faster than the page
      return;
    }
    console.error('[platform] No window', error, output);
    const why = left ? 'browserLeaves' : error instanceof BrowserForbidden ? 'forbidden' : 'noWindow';
    dialogs.error(startFailed('title'), startFailed(why));
    // Has to be set before quitting, since the application's `end` reads it for the code it exits
    // with.
    process.exitCode = 1;
    app.quit();
  }

  const owner = createWindows({
    startHost,
    registry,
    preload: options.preload,
    onAllClosed: app.allWindowsClosed,
  });
  listenToPage(registry.requests, {
    current: owner.current,
    shape: options.window,
    onLook: (look) => void rememberLook(app.userData, look),
    onKey: menus.press,
  });

  const { windows } = owner;
  return {
    app,
    windows,
    requests: registry.requests,
    dialogs,
    menus,
    secrets,
    system: createSystem({ hostOf }),
    webViews: createWebViews(app),
  };
}
