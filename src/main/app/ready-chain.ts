/*
 * Leads a start from the ready desktop to a working application. The root is settled first, and
 * its outcome decides whether the chain stops, opens the recovery window alone, or goes on. What
 * may rewrite profiles, skills and box records is awaited before the ordinary window opens; slower
 * work follows behind it. At the end the gateways, the managed models and the watch over the
 * settings are set going without being awaited. A quit can come at any wait, so `quitting` is
 * asked again and again along the way.
 */
import type { SendEvent } from '../../bridge/index.ts';
import type { Platform } from '../../platform/types.ts';
import { refreshLoginPolicy } from '../accounts/index.ts';
import { adoptLeftBoxRecords, removeBackupLeftovers, resumeLeftJobs } from '../backup/index.ts';
import { type Boxes, forgetFormerBoxes, settleBoxJournals } from '../boxes/index.ts';
import { holdProvisioningUntil, rawRelayEnv } from '../cloud/index.ts';
import { askSecretManagers } from '../engine-files/index.ts';
import { takeUpGateways } from '../engine-renewal/index.ts';
import { keepGateways } from '../gateway/index.ts';
import type { Installation } from '../install/index.ts';
import { followProxy } from '../network/index.ts';
import { enginePaths } from '../profile-paths/index.ts';
import { migrateProfiles } from '../profiles/index.ts';
import { completePendingRootBind, type RootExit } from '../root-switch/index.ts';
import {
  captureRootLease,
  consumeInstallationOrigin,
  deferRootBusinessStartup,
  getArtifactCapabilities,
} from '../roots/index.ts';
import { undoInterruptedSkillChanges } from '../skills/index.ts';
import { bootstrapQwen, prepareLocalSpeech } from '../voice/index.ts';
import type { ManagedModels } from './managed-models.ts';
import type { createSettingsFollowing } from './settings-following.ts';
import { settleRoot } from './settle-root.ts';
import type { StageLog } from './stages.ts';

/** The window and the first chat come first. */
const LOCKSTEP_DELAY_MS = 6000;

interface ReadyChainParts {
  platform: Platform;
  stages: StageLog;
  quitting(): boolean;
  /** `restricted` shows the recovery screen and nothing of the application. */
  openWindows(restricted: boolean): void;
  send: SendEvent;
  installation: Installation;
  managedModels: ManagedModels;
  settings: ReturnType<typeof createSettingsFollowing>;
  boxes: Boxes;
  rootExit: RootExit;
}

/** Everything that happens once the desktop is ready, in its order. After each wait, a quit ends the chain. */
export async function runReadyChain(parts: ReadyChainParts): Promise<void> {
  const { platform, stages, openWindows, send, installation } = parts;
  // Writes a line each time it finds a quit, so it serves the exits of the chain. Functions that
  // may ask repeatedly, such as `seedAtStart`, get the silent `parts.quitting` instead.
  const quitting = () => {
    if (parts.quitting()) stages.note('quit-startup-skip');
    return parts.quitting();
  };
  stages.enter('ready-enter');
  if (quitting()) return;

  const root = await settleRoot(parts.rootExit, stages, quitting);
  // Nothing to note here: `settleRoot` has logged why the start ends.
  if (root === 'ended') return;
  if (root === 'recovery') {
    // Recovery returns from here, so no profile is migrated, no menu command set and no gateway
    // taken up.
    deferRootBusinessStartup();
    stages.enter('recovery-window');
    openWindows(true);
    return;
  }

  if (getArtifactCapabilities().distribution === 'offline')
    consumeInstallationOrigin(enginePaths.OSTREL_HOME, captureRootLease(parts.quitting));

  await askSecretManagers();
  if (quitting()) return;
  void followProxy();
  // Before anything else writes a profile's settings: a journal knows only the files that it left.
  await settleBoxJournals(parts.quitting, () => parts.rootExit.retireRuntimes());
  if (quitting()) return;
  // Only this step may fail without harm to the start. A rejection of one of the next three
  // rejects the whole chain before the ordinary window opens.
  await adoptLeftBoxRecords().catch((error) => console.warn('[backup] a record stays behind:', error.message));
  await forgetFormerBoxes();
  await migrateProfiles();
  await undoInterruptedSkillChanges();
  if (quitting()) return;
  parts.managedModels.beforeWindow(stages);

  // Begun before the window opens but awaited only further down, so the window doesn't wait for
  // it, while the speech and engine steps do.
  const settled = installation.settleReplacement();

  openWindows(false);
  stages.enter('post-window-startup');
  // Behind the splash: away from the office the box takes seconds not to answer.
  stages.note('intranet-enter');
  void parts.boxes.activate().then(() => stages.note('intranet-return'));
  const announce = (event: 'menu-new-chat' | 'menu-close-tab' | 'menu-search-sessions') => () => void send(event);
  platform.menus.commands({
    'CmdOrCtrl+N': announce('menu-new-chat'),
    'CmdOrCtrl+W': announce('menu-close-tab'),
    'CmdOrCtrl+K': announce('menu-search-sessions'),
  });
  removeBackupLeftovers().catch((error) => console.warn('[backup] leftovers stay:', error.message));

  // Neither holds up the engine: without a network they take seconds.
  const bound = completePendingRootBind().catch((error) =>
    console.warn('[auth] pending binding not read:', error.message),
  );
  // `bound` is fulfilled even when the binding could not be read, because the catch above has
  // turned that failure into a warning.
  holdProvisioningUntil(bound); // a token for an installation that isn't bound yet would end the login
  const identityUrl = rawRelayEnv()?.identityUrl;
  if (identityUrl) void refreshLoginPolicy(identityUrl);

  // From here on the steps need the engine's files in their final place, or at least no
  // replacement that is still being settled.
  await settled;
  if (quitting()) return;
  prepareLocalSpeech();
  await bootstrapQwen(platform.app.resources);
  if (quitting()) return;
  await installation.seedAtStart(parts.quitting);
  if (quitting()) return;
  await resumeLeftJobs();
  if (quitting()) return;
  void keepGateways(() => platform.app.signalled);
  try {
    // This one throws at once instead of returning a rejected promise, hence the `try`; without it
    // the models and the settings below would not be started.
    takeUpGateways();
  } catch (error) {
    console.warn('[gateway] earlier renewals wait:', (error as Error).message); // `desktop.json` can't be read
  }
  parts.managedModels.provision().catch((error) => console.error('[relay] startup convergence failed:', error.message));
  void parts.managedModels.watchToken();
  void parts.settings.watch();
  // The quit is asked about again when the timer fires, as six seconds have passed since the last
  // check. `unref` keeps the timer from holding the process open.
  setTimeout(() => {
    if (parts.quitting()) return;
    installation.runBackendLockstep().catch((error) => console.error('[backend-lockstep] failed:', error));
  }, LOCKSTEP_DELAY_MS).unref();
  // Marks the end of the chain itself; what was started without being awaited may still be
  // running.
  stages.enter('ready-chain-return');
}
