/*
 * Wires the subsystems to the page in a fixed order: small helpers first, then the guard for a
 * locked root, then the listeners that push news to the page, and last the handlers for its
 * requests. The handler modules get what they need from each other as callbacks, so a sign-in or a
 * deleted profile can reach dashboards, gateways and engine renewal through this one function.
 * Most of those callbacks ask for the state when they are called, because login, profile and
 * engine can all change after the wiring is done.
 */
import type { Platform } from '../../platform/types.ts';
import { installRootLockIpcGuard, rootUnavailable } from '../accounts/index.ts';
import { attachmentHandlers } from '../attachments/index.ts';
import { billingHandlers } from '../billing/index.ts';
import { boardHandlers } from '../boards/index.ts';
import { createBoxesHandlers } from '../boxes/index.ts';
import {
  managedLoginRequired,
  managedRelayEnv,
  migrateLocalCatalogSessionScope,
  onManagedLoginRequiredChange,
  onModelCatalogChanged,
  relayHandlers,
} from '../cloud/index.ts';
import { createConfigHealthHandlers } from '../config-health/index.ts';
import { createDashboardHandlers } from '../dashboard/index.ts';
import { diagnosticsHandlers } from '../diagnostics/index.ts';
import { createProviderSignInHandlers, engineCommandHandlers, runOstrelAuthLogin } from '../engine-commands/index.ts';
import { createEngineFilesHandlers, isEngineCommandAtWork } from '../engine-files/index.ts';
import { enginePlace, onBackendSelfCheck } from '../engine-state/index.ts';
import type { Fallbacks } from '../fallbacks/index.ts';
import {
  createGatewayHandlers,
  createPromptHandlers,
  isGatewayUp,
  notifyProfileSwitched,
  onGatewayStarted,
  queueGatewayStop,
  startGateway,
} from '../gateway/index.ts';
import { clearStagedAttachments, closeDbConnection, createHistoryHandlers, erasePastedWith } from '../history/index.ts';
import { memoryHandlers } from '../memory/index.ts';
import { createModelSwitch } from '../model-switch/index.ts';
import { createLibraryHandlers, createModelsHandlers } from '../models/index.ts';
import { followProxy } from '../network/index.ts';
import { createOfficeHandlers } from '../office/index.ts';
import { createOrganizationHandlers } from '../organizations/index.ts';
import { getActiveProfileNameSync } from '../profile-paths/index.ts';
import { createProfileHandlers } from '../profiles/index.ts';
import { createProjectFileHandlers } from '../project-files/index.ts';
import { createRegistryHandlers } from '../registry/index.ts';
import { onRootEpochInvalidated } from '../roots/index.ts';
import { createScheduleHandlers, endRuns } from '../schedules/index.ts';
import { createSignInHandlers } from '../sign-in/index.ts';
import { createSkillHandlers } from '../skills/index.ts';
import { endWorkOf } from './agent-work.ts';
import { getAppLocale, localeHandlers } from './locale.ts';
import { createOwnHandlers } from './own-handlers.ts';
import { pageItemHandlers } from './page-items.ts';
import { registerChannels } from './registry.ts';
import { captureLease, currentSkillConnection, engineIsChanging, type Subsystems } from './subsystems.ts';
import { serveWebPreviews } from './web-preview.ts';

/** Gives each request of the page its handler, and passes on to the page what it must hear of. */
export function serveChannels(platform: Platform, fallbacks: Fallbacks, subsystems: Subsystems): void {
  const { app, dialogs, requests, system } = platform;
  const { send, openExternalUrl, connectionSaved, captureDeletionContext, mainWindow } = subsystems;
  const { dashboards, renewal, rootExit, managedModels, settings, updater, remote, mcp, media } = subsystems;
  const { installation, backupHandlers, chatRuns, chatWork, voice, messaging, outbox, drafts, boxes } = subsystems;
  // Handlers are given this function rather than a window, so they can ask for the one that exists
  // at the time.
  const { getMainWindow } = mainWindow;

  // The proxy is not waited for, so this returns before followProxy has finished.
  function profileSwitched(): void {
    mcp.scopes.profileSwitched();
    notifyProfileSwitched();
    void followProxy();
  }

  // Both start at once, and the promise resolves when the two are done; if either rejects, so does
  // it.
  const networkChanged = (profile: string) => Promise.all([followProxy(), renewal.renewProfileWhenIdle(profile)]);

  /** Before a profile is deleted: its server and its store hold files in the folder, and nobody works on. */
  async function letGoOfProfile(profile: string): Promise<boolean> {
    // The four run side by side. Each reports whether it ended cleanly, and the gateway's bare
    // boolean is wrapped to match. If one rejects, the call rejects and the lines below don't run.
    const ended = await Promise.all([
      dashboards.stopDashboardAndKillWorkers({ kind: 'profile', profile }),
      dashboards.stopPrivateServer(profile),
      endWorkOf(profile),
      // Should the profile stay, its gateway comes back.
      queueGatewayStop(profile, { inAnyMode: true }).then((clean) => ({ clean })),
    ]);
    // Runs after all four have settled well, even if one of them reported that it was not clean.
    closeDbConnection();
    // One unclean end is enough for false: three clean and one not means that the profile was not
    // let go.
    return ended.every(({ clean }) => clean);
  }

  // Returns nothing, so it can serve as a listener and as a finally callback alike.
  const readinessChanged = () => void send('chat-readiness-invalidated');

  // The renewal call is awaited first, so that a page which checks again on hearing the news
  // doesn't get ahead of it.
  async function keysChanged(profile: string): Promise<void> {
    await renewal.renewProfileWhenIdle(profile);
    readinessChanged();
  }

  installRootLockIpcGuard(requests, rootUnavailable); // before the first handler: it guards those that follow
  // The main process drops its own state before the page hears of it. After forgetAll, an end
  // reported for an old run finds no entry for its window and changes nothing.
  onRootEpochInvalidated(() => {
    chatWork.forgetAll();
    remote.closeChats();
    send('root-context-invalidated');
  });
  onManagedLoginRequiredChange((required) => send('relay-managed-login-required-changed', required));
  onGatewayStarted(renewal.gatewayStarted);
  onGatewayStarted(readinessChanged); // the start may have written its missing key
  onModelCatalogChanged(managedModels.tellPage);
  // The check concerns the local backend, so its record is held back while the root is unavailable
  // or the engine is elsewhere. Both are asked for each record.
  onBackendSelfCheck((record) => {
    if (!rootUnavailable() && enginePlace() === 'local') send('backend-self-check-changed', record);
  });

  // Made before the list because two entries below use it: its own handlers, and the boxes, which
  // call takeFirstBoxModel after a sync.
  const modelSwitch = createModelSwitch({ dashboards, renewal, send });
  requests.listen('show-media-menu', media.showMediaMenu);
  requests.listen('note-drafts', drafts.note);
  voice.registerRealtimeVoice();
  requests.openPort('web-preview', serveWebPreviews(platform.webViews, rootUnavailable));
  // Shared by sign-in and organizations, so that both judge by the same figures. The count adds
  // the answers running in windows to the turns that the main process carries: two answers and one
  // carried turn make 3.
  const work = { activeRunCount: chatWork.count, hasActiveDashboardWork: () => dashboards.hasActiveDashboardWork() };
  // Wrapped entries are plain maps from channel to handler, as chatWork.handlers is; the others
  // arrive from their modules ready to be listed. The engine's place is passed as a function,
  // since it can change after registration.
  registerChannels(requests, enginePlace, [
    { everywhere: createOwnHandlers({ platform, openExternalUrl }) },
    { everywhere: updater.handlers },
    { everywhere: fallbacks.handlers },
    { everywhere: chatWork.handlers },
    { everywhere: { 'is-agent-at-work': () => subsystems.isAgentAtWork({ countsStarts: false }) } },
    chatRuns.handlers,
    { everywhere: outbox.handlers },
    { everywhere: drafts.handlers },
    { everywhere: localeHandlers },
    { everywhere: pageItemHandlers },
    { everywhere: { ...attachmentHandlers, 'clear-staged-attachments': clearStagedAttachments } },
    { everywhere: media.handlers },
    createProjectFileHandlers(system),
    { everywhere: relayHandlers },
    { everywhere: billingHandlers },
    createSignInHandlers({
      exit: rootExit,
      // The active profile is looked up at each call, so the answer follows a switch of profile.
      relayActive: () => managedRelayEnv(getActiveProfileNameSync()) !== null,
      reprovisionAfterLogin: renewal.reprovisionAfterLogin,
      revertAfterLogout: renewal.revertAfterLogout,
      migrateCatalogScope: migrateLocalCatalogSessionScope,
      keepDrafts: drafts.close,
      notifyChatReadinessInvalidated: readinessChanged,
      // Sends the value as it stands at that moment, on the same channel that the change listener
      // above uses.
      notifyLoginEnded: () => void send('relay-managed-login-required-changed', managedLoginRequired()),
      isServerAtWork: dashboards.isServerAtWork,
      // A running engine command answers at once, without asking the agents. Unlike the page's own
      // channel, this doesn't pass countsStarts: false; by the default in agent-work.ts, a gateway
      // that is only starting then counts as work.
      isAgentAtWork: async () => isEngineCommandAtWork() || subsystems.isAgentAtWork(),
      ...work,
    }),
    createOrganizationHandlers({ ...work, exit: rootExit, openAddress: system.openAddress, packaged: app.packaged }),
    createEngineFilesHandlers({ getAppLocale, engineIsChanging, networkChanged }),
    createProfileHandlers({
      rootUnavailable,
      isGatewayRunning: isGatewayUp,
      startGateway,
      profileSwitched,
      routeMoved: renewal.renewProfileWhenIdle,
      activateBox: boxes.activate,
      letGoOfProfile,
      // The work goes to erasePastedWith, and that whole call goes to countUsageBefore as a
      // callback, so erasing begins only when countUsageBefore runs it. Swapping the two would
      // change that order.
      countUsageBefore: (profile, work) => boxes.countUsageBefore(profile, () => erasePastedWith(profile, work)),
    }),
    createConfigHealthHandlers({ getAppLocale, keysChanged, checkedAgain: settings.checkedAgain }),
    { everywhere: engineCommandHandlers },
    {
      everywhere: createProviderSignInHandlers({
        // Runs after success and failure alike, and the caller still gets the original result or
        // rejection.
        runOstrelAuthLogin: (...asked) => runOstrelAuthLogin(...asked).finally(readinessChanged),
        captureLease,
        openExternalUrl,
        copy: system.copy,
      }),
    },
    mcp.handlers,
    createOfficeHandlers({ packaged: app.packaged, captureLease, startGateway }),
    createRegistryHandlers({ packaged: app.packaged, scopes: mcp.scopes, captureContext: captureDeletionContext }),
    createModelsHandlers(boxes.status, readinessChanged),
    modelSwitch.handlers,
    { everywhere: createBoxesHandlers(boxes, { openExternalUrl, afterSync: modelSwitch.takeFirstBoxModel }) },
    createLibraryHandlers({ send, boxStatus: boxes.status, captureContext: captureDeletionContext }),
    remote.handlers,
    createHistoryHandlers({ getAppLocale, captureDeletionContext }),
    createGatewayHandlers({ dashboardRuntimeIdentity: dashboards.dashboardRuntimeIdentity, endRuns }),
    { everywhere: createPromptHandlers(dialogs.password, getAppLocale, getMainWindow) },
    createDashboardHandlers({ dashboards, rootUnavailable, getMainWindow, connectionSaved }),
    installation.handlers,
    backupHandlers,
    diagnosticsHandlers,
    memoryHandlers,
    messaging.handlers,
    boardHandlers,
    createScheduleHandlers({ dashboards }),
    voice.handlers,
    createSkillHandlers({
      resources: app.resources,
      dialogs,
      getAppLocale,
      skillConnection: currentSkillConnection,
    }),
  ]);
}
