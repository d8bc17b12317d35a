/*
 * Joins the platform, the fallbacks and the subsystems into one object that starts the
 * application, brings its window forward and closes it. The start sets up the error handlers, the
 * stored settings, the channels and the quit cleanup before it calls the platform's own `start`;
 * the ready chain follows, and is handed `openWindows` to use. Whether the application is quitting
 * is asked again at each late step: it decides if a window may still be made, if a failed start is
 * explained, and if an activation needs a new process.
 */
import type { Platform } from '../../platform/types.ts';
import { provideSecureStorage, readySafeStorage } from '../accounts/index.ts';
import { findDesktopProxiesWith, keepReasoningPreferenceIn, keepRemoteKeyIn } from '../engine-files/index.ts';
import type { Fallbacks } from '../fallbacks/index.ts';
import { enginePaths } from '../profile-paths/index.ts';
import { explainRemoteErrorsIn } from '../remote/index.ts';
import { getRootState, sameDir } from '../roots/index.ts';
import { explainFileErrorsIn } from '../shared-files/index.ts';
import { serveChannels } from './channels.ts';
import type { Desktop } from './launch.ts';
import { getAppLocale, keepLocaleIn } from './locale.ts';
import { keepPageItemsIn } from './page-items.ts';
import { createQuitCleanup } from './quit-cleanup.ts';
import { quitSteps } from './quit-steps.ts';
import { runReadyChain } from './ready-chain.ts';
import { createStageLog } from './stages.ts';
import { explainFailedStart } from './start-failure.ts';
import { createSubsystems } from './subsystems.ts';

/** The application, put together from its subsystems. Nothing happens before `startMainProcess`. */
export function createDesktop(platform: Platform, fallbacks: Fallbacks): Desktop {
  const { app, system } = platform;
  const stages = createStageLog();
  const subsystems = createSubsystems(platform, fallbacks, stages);
  const { createWindow, activateMainWindow, getMainWindow } = subsystems.mainWindow;
  const cleanup = createQuitCleanup(app, quitSteps(platform, subsystems));

  function openWindows(restricted: boolean): void {
    createWindow(restricted);
    app.onActivate(() => {
      // Looks the window up at each activation, since a closed one is forgotten. The `restricted`
      // of the first opening stays in force, so an activation can't turn the recovery screen into
      // the full application.
      if (!cleanup.quitting() && !getMainWindow()) createWindow(restricted);
    });
  }

  function startMainProcess(): void {
    const root = getRootState();
    // Throws before a handler is installed or a setting is read, so nothing runs on a root other
    // than the one the engine paths were built for.
    if (!root || !sameDir(root.decision.root, enginePaths.OSTREL_HOME)) throw new Error('data-root-boot-mismatch');
    stages.enter('main-start');
    process.on('uncaughtException', (error) => {
      stages.fail('main-uncaught');
      console.error('[MAIN UNCAUGHT]', error);
    });
    process.on('unhandledRejection', (reason) => {
      stages.fail('main-unhandled-rejection');
      console.error('[MAIN UNHANDLED REJECTION]', reason);
    });

    provideSecureStorage(platform);
    keepRemoteKeyIn(readySafeStorage);
    // Passes the function and not its result: `keepLocaleIn` runs only further down, and the user
    // may change the language later.
    explainFileErrorsIn(getAppLocale);
    explainRemoteErrorsIn(getAppLocale);
    keepReasoningPreferenceIn(app.userData);
    // The language and the page items are read from their files before `serveChannels`, so that
    // the page's first question already gets the stored values.
    keepLocaleIn(app.userData);
    keepPageItemsIn(app.userData);
    findDesktopProxiesWith(system.desktopProxies);
    serveChannels(platform, fallbacks, subsystems);
    app.onAllWindowsClosed(() => {
      if (!app.outlivesWindow) app.quit();
    });
    cleanup.install();
    subsystems.updater.checkSoon();

    stages.enter('ready-wait');
    app
      .start()
      .then(() =>
        runReadyChain({
          ...subsystems,
          platform,
          stages,
          quitting: cleanup.quitting,
          openWindows,
        }),
      )
      .catch((error) => {
        stages.fail('ready-rejected');
        // A start that breaks because the application is already quitting is noted as a stage, but
        // the user gets no explanation.
        if (!cleanup.quitting()) explainFailedStart(platform, '[MAIN BOOT] Desktop startup failed safely', error);
      });
  }

  return {
    startMainProcess,
    activateMainWindow() {
      if (!cleanup.quitting()) return activateMainWindow();
      // Closed and opened again at once: this process can't come back, so another one follows it.
      app.relaunch();
      subsystems.boxes.stop(); // That one sends the last report.
      // True tells `coordinateDesktopLaunch` that no activation is left to make up for.
      return true;
    },
    closeMainWindow() {
      const window = getMainWindow();
      if (!window) return app.quit();
      // Comes first, so that a question asked on closing isn't hidden behind other windows.
      window.activate();
      window.askToClose();
    },
  };
}
