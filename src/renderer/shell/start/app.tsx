/*
 * Decides what the normal window shows, from the splash to the main screen. `runInstallCheck` asks
 * what is installed and connected, keeps the splash up for its minimum time and then sets
 * `screen`; the handlers of the welcome, installation and repair views set it too or start the
 * check again. The layout is drawn apart from the other screens, so that it can be made ready
 * behind the splash and survive a repair while hidden. The login gate and then the identity picker
 * may cover all this, and what lies below is inert meanwhile.
 */
import { Direction } from 'radix-ui';
import { lazy, Suspense, useCallback, useEffect, useState } from 'react';
import { ACCOUNT_SECTIONS, useIdentityPick } from '../../account/index.ts';
import { directionOf, useI18n } from '../../i18n/index.ts';
import { pause } from '../../pause.ts';
import { QuitQuestion } from '../../quitting/index.ts';
import { ArtifactDistributionContext, SettingsModalProvider } from '../../settings/index.ts';
import {
  AppModal,
  AppModalBlockedContext,
  AppModalTitle,
  Boundary,
  ErrorBoundary,
  Toasts,
  Tooltips,
  toast,
} from '../../ui/index.ts';
import { useLatest } from '../../use-latest.ts';
import { AnnouncementBanner } from './announcement.tsx';
import { HiddenAccountBanner } from './hidden-account.tsx';
import { IdentityPicker, UnreadPickBanner } from './identity-picker.tsx';
import { Install } from './install.tsx';
import { checkInstallation, type InstallCheck } from './install-check.ts';
import type { InstallFailure } from './install-failure.ts';
import { LoginGate } from './login-gate.tsx';
import { ScreenLanguage } from './screen-language.tsx';
import { SplashScreen } from './splash.tsx';
import { useBackendRecovery } from './use-backend-recovery.ts';
import { useLoginGate } from './use-login-gate.ts';
import { VerifyWarningBanner } from './verify-warning-banner.tsx';
import { Welcome } from './welcome.tsx';

/**
 * Shared by `lazy` and the first effect of `App`: the module starts loading during the check, and
 * drawing it later uses the same import.
 */
const loadLayout = () => import('../layout/layout.tsx');
const Layout = lazy(loadLayout);
const Setup = lazy(() => import('./setup.tsx'));

/** No check shows its result earlier, so that the splash never flashes by. */
const SPLASH_MIN_MS = 3000;

/**
 * A check ends in 'welcome', 'setup' or 'main'; 'splash' and 'installing' are set by the handlers
 * here.
 */
export type AppScreen = 'splash' | 'welcome' | 'installing' | 'setup' | 'main';

/** What the welcome screen has to say about the last attempt. */
type Trouble = Pick<InstallFailure, 'text'> & Partial<InstallFailure>;

/**
 * Holds until the first check has answered. With 'unknown' neither the online gate nor the offline
 * banner comes up.
 */
const UNKNOWN: Pick<InstallCheck, 'distribution' | 'connectionMode' | 'profile'> = {
  distribution: 'unknown',
  connectionMode: 'local',
};

/** The other engine may only be out of reach for now: its address and key stay, for the way back. */
async function switchToLocal(): Promise<void> {
  // The saved address is read first and handed back with the new mode.
  const { remoteUrl } = await window.ostrelAPI.getConnectionConfig();
  await window.ostrelAPI.setConnectionConfig('local', remoteUrl);
}

/** The normal window: finds out at the start what there is to work with, and shows the screen for it. */
export default function App() {
  const { t, locale } = useI18n();
  const [screen, setScreen] = useState<AppScreen>('splash');
  const [status, setStatus] = useState<string>();
  const [trouble, setTrouble] = useState<Trouble>();
  const [turnedBack, setTurnedBack] = useState(false);
  const [{ distribution, connectionMode, profile }, setFound] = useState(UNKNOWN);
  /** A repair was begun from the main screen, which holds the drafts: it waits out of sight. */
  const [repaired, setRepaired] = useState(false);
  /** The main screen is made ready, behind the splash or out of sight of an installation that has ended. */
  const [opening, setOpening] = useState(false);
  const beginCheck = useLatest();
  const engine = useBackendRecovery(screen === 'main');
  // Not asked behind the splash, where the main process may still be settling whose root this is.
  const standsOnline = screen === 'main' && distribution === 'online';
  const gate = useLoginGate(standsOnline);
  // Waits until the gate is gone, so the sign-in comes before the choice of whom to work as.
  const pick = useIdentityPick(standsOnline && !gate.shown);
  const isBehindSplash = opening && screen === 'splash';
  // Whether the layout is mounted. During a repair `screen` is 'installing' and `opening` false,
  // so `repaired` alone keeps it, and the drafts in it, alive.
  const isMainMade = screen === 'main' || opening || repaired;
  // Behind the splash the layout is mounted without being hidden; under 'installing' or 'welcome'
  // it is hidden.
  const isOutOfSight = screen !== 'main' && !isBehindSplash;
  const covered = gate.shown || pick.ticket !== undefined;

  const runInstallCheck = useCallback(
    async (forceVerification = false) => {
      // `current()` tells whether this run still counts; a run overtaken by a later one must not
      // touch the state.
      const current = beginCheck();
      // Started before the check, so both times overlap: a check of 1 s is followed by 2 s of
      // waiting, one of 5 s by none.
      const shownLongEnough = pause(SPLASH_MIN_MS);
      const result = await checkInstallation(window.ostrelAPI, (step) => current() && setStatus(step));
      if (!current()) return;
      setFound(result);
      setStatus(undefined);
      // Sets trouble but doesn't clear it; `recheck` and `handleInstallComplete` do that before
      // they start a run.
      if (result.error) setTrouble({ text: result.error, hopeless: result.hopeless });
      // Mounts the layout now, so that it can load and draw during the rest of the wait.
      setOpening(result.screen === 'main');
      // Not awaited, so a slow verification holds up no screen. An engine elsewhere isn't
      // verified.
      if (result.screen !== 'welcome' && result.local) {
        window.ostrelAPI.verifyInstall(forceVerification).catch(() => {}); // The self-check's own views tell of it.
      }
      await shownLongEnough;
      // Asked again, because another check may have begun during the wait.
      if (!current()) return;
      // Goes into one render with the next line. `opening` false while the splash still stood
      // would unmount the layout just made ready.
      setOpening(false);
      setScreen(result.screen);
    },
    [beginCheck],
  );

  useEffect(() => {
    void runInstallCheck();
    loadLayout().catch(() => {}); // Drawing it tells of a failure.
  }, [runInstallCheck]);

  useEffect(
    () =>
      window.ostrelAPI.onSshModelRouteNewSessionsOnly(() => {
        toast(t('chat.modelSwitch.sshNewSessionsOnly'), { id: 'ssh-model-route-new-sessions-only' });
      }),
    [t],
  );

  useEffect(
    () =>
      window.ostrelAPI.onMediaFailed((wish, name) => {
        toast(t(wish === 'open' ? 'chat.attachReadFailed' : 'reading.saveFailed', { name }), { tone: 'bad' });
      }),
    [t],
  );

  // What the user asks for: the splash returns at once and the verification is forced, unlike at
  // the start or after an installation.
  const recheck = () => {
    setTrouble(undefined);
    setScreen('splash');
    void runInstallCheck(true);
  };

  // Leaves `screen` alone: after a first installation its view stays up until the check is
  // through, with the layout made ready but hidden.
  function handleInstallComplete() {
    setTrouble(undefined);
    void runInstallCheck();
  }

  function handleInstallFailed(failure: InstallFailure) {
    setTrouble(failure);
    setScreen('welcome');
  }

  // Drawn outside `renderScreen`, so the installer in it stays mounted when `screen` changes to
  // 'installing'. Once the repair has started, the dialog can't be closed by the user.
  function renderRepair(started: boolean) {
    return (
      <AppModal
        open
        className="repair"
        overlayClassName="above-gate"
        onOpenChange={() => started || engine.closeRepair()}
      >
        <AppModalTitle className="hide">{t('errors.verifyReinstall')}</AppModalTitle>
        <div className="body">
          <Install
            onBeforeConfirm={engine.mayRepair}
            onConfirmed={() => {
              engine.startRepair();
              // Must come along with the change of screen: without it the layout would be
              // unmounted as 'main' ends.
              setRepaired(true);
              setScreen('installing');
            }}
            onComplete={() => {
              engine.closeRepair();
              // With the repair closed, 'installing' would draw an `Install` of its own, so the
              // splash has to take over first.
              setScreen('splash');
              handleInstallComplete();
            }}
            onFailed={(failure) => {
              // The layout stays mounted but hidden behind the welcome screen, since `repaired` is
              // not taken back.
              engine.closeRepair();
              handleInstallFailed(failure);
            }}
            onCancel={engine.closeRepair}
          />
        </div>
      </AppModal>
    );
  }

  function renderScreen() {
    switch (screen) {
      case 'splash':
        return <SplashScreen status={status && t(status)} />;
      case 'welcome':
        return (
          <Welcome
            error={trouble && t(trouble.text.key, trouble.text.values)}
            detail={trouble?.detail}
            log={trouble?.log}
            hopeless={trouble?.hopeless}
            turnedBack={turnedBack}
            connectionMode={connectionMode}
            onStart={() => {
              setTrouble(undefined);
              setScreen('installing');
            }}
            onRecheck={recheck}
            onSwitchToLocal={async () => {
              // Shown before the configuration is written, so the welcome screen can't be used
              // meanwhile.
              setScreen('splash');
              await switchToLocal().catch(() => {}); // The check shows what counts.
              recheck();
            }}
          />
        );
      // During a repair this is only an empty backdrop: the dialog holds the running `Install`,
      // and a second one must not appear.
      case 'installing':
        return (
          <main className="screen">
            {!engine.repair && (
              <Install
                onComplete={handleInstallComplete}
                onFailed={handleInstallFailed}
                onCancel={() => {
                  setTurnedBack(true);
                  setScreen('welcome');
                }}
              />
            )}
            {!engine.repair && <ScreenLanguage />}
          </main>
        );
      // Finishing leads straight to 'main' without another check, so the connection and
      // distribution found before still apply.
      case 'setup':
        return (
          <Suspense fallback={<SplashScreen />}>
            <Setup profile={profile ?? 'default'} onComplete={() => setScreen('main')} />
          </Suspense>
        );
      // Nothing here, because the layout is drawn below, where changing screens doesn't remount
      // it.
      case 'main':
        return null;
    }
  }

  return (
    <Direction.Provider dir={directionOf(locale)}>
      <ArtifactDistributionContext value={distribution}>
        <AppModalBlockedContext value={covered}>
          <SettingsModalProvider account={ACCOUNT_SECTIONS}>
            <ErrorBoundary fallback={() => null}>
              <AnnouncementBanner shown={screen === 'main'} />
            </ErrorBoundary>
            <Boundary>
              <div className="behind-gate" inert={covered}>
                <UnreadPickBanner pick={pick} />
                {distribution === 'offline' && (screen !== 'splash' || isBehindSplash) && <HiddenAccountBanner />}
                {screen === 'main' && engine.recovery && (
                  <VerifyWarningBanner
                    recovery={engine.recovery}
                    onReinstall={engine.openRepair}
                    onDismiss={engine.clear}
                  />
                )}
                {renderScreen()}
                {isMainMade && (
                  <div className="main-screen" hidden={isOutOfSight}>
                    {/* The focus comes to it as it is shown. */}
                    <AppModalBlockedContext value={covered || isOutOfSight}>
                      <Suspense fallback={<SplashScreen />}>
                        <Layout
                          connectionMode={connectionMode}
                          onLocalBackendFailure={engine.onFailure}
                          onBackendRecoveryScopeChanged={engine.clear}
                        />
                      </Suspense>
                    </AppModalBlockedContext>
                  </div>
                )}
              </div>
              {gate.shown && <LoginGate onDone={gate.close} />}
              <IdentityPicker pick={pick} />
              <AppModalBlockedContext value={false}>
                {/* Also under the gate. The installation asks for itself. */}
                {isMainMade && screen !== 'installing' && <QuitQuestion />}
                {engine.repair && renderRepair(engine.repair.started)}
              </AppModalBlockedContext>
            </Boundary>
          </SettingsModalProvider>
        </AppModalBlockedContext>
      </ArtifactDistributionContext>
      <Toasts closeLabel={t('common.close')} />
      <Tooltips />
    </Direction.Provider>
  );
}
