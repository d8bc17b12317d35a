import type { SendEvent } from '../../bridge/index.ts';
import type { Platform } from '../../platform/types.ts';
import {
  authBusy,
  installRootLockIpcGuard,
  provideSecureStorage,
  readySafeStorage,
  rootTransition,
  rootUnavailable,
} from '../accounts/index.ts';
import { createAnnouncements } from '../announcements/index.ts';
import { attachmentHandlers } from '../attachments/index.ts';
import { billingHandlers } from '../billing/index.ts';
import { boardHandlers } from '../boards/index.ts';
import { createIntranet, createIntranetHandlers, type Intranet } from '../boxes/index.ts';
import { createChatRuns } from '../chat-runs/index.ts';
import {
  managedRelayEnv,
  migrateLocalCatalogSessionScope,
  onManagedLoginRequiredChange,
  onModelCatalogChanged,
  relayHandlers,
} from '../cloud/index.ts';
import { createConfigHealthHandlers } from '../config-health/index.ts';
import { createDashboardHandlers, createDashboards } from '../dashboard/index.ts';
import { createProviderSignInHandlers, engineCommandHandlers, runOstrelAuthLogin } from '../engine-commands/index.ts';
import {
  createEngineFilesHandlers,
  enginePaths,
  explainFileErrorsIn,
  findSystemProxyWith,
  getActiveProfileNameSync,
  getConnectionConfig,
  getPublicConnectionConfig,
  keepReasoningPreferenceIn,
  keepRemoteKeyIn,
} from '../engine-files/index.ts';
import { createEngineRenewal } from '../engine-renewal/index.ts';
import { enginePlace, isBackendUpdateInFlight, onBackendSelfCheck } from '../engine-state/index.ts';
import type { Fallbacks } from '../fallbacks/index.ts';
import {
  createGatewayHandlers,
  isGatewayRunning,
  notifyProfileSwitched,
  queueGatewayStop,
  startGateway,
  stopHealthPolling,
  whenGatewayQueueIsEmpty,
} from '../gateway/index.ts';
import { closeDbConnection, createHistoryHandlers, settleHistory } from '../history/index.ts';
import { createInstallation } from '../install/index.ts';
import { createMcp } from '../mcp/index.ts';
import { createMedia } from '../media/index.ts';
import { createMessaging } from '../messaging/index.ts';
import { createModelSwitch } from '../model-switch/index.ts';
import { createLibraryHandlers, modelsHandlers } from '../models/index.ts';
import { followProxy } from '../network/index.ts';
import { createOfficeHandlers } from '../office/index.ts';
import { createOrganizationHandlers } from '../organizations/index.ts';
import { createProfileHandlers } from '../profiles/index.ts';
import { createProjectFileHandlers } from '../project-files/index.ts';
import { createRegistryHandlers } from '../registry/index.ts';
import { createRemoteEngines, explainRemoteErrorsIn } from '../remote/index.ts';
import { createRootExit } from '../root-switch/index.ts';
import {
  captureRootLease,
  getArtifactCapabilities,
  getRootState,
  onRootEpochInvalidated,
  rootTag,
  sameDir,
} from '../roots/index.ts';
import { createScheduleHandlers } from '../schedules/index.ts';
import { createSignInHandlers } from '../sign-in/index.ts';
import { createSkillHandlers } from '../skills/index.ts';
import { createUpdater } from '../updater/index.ts';
import { cancelLocalSpeechPreparation, createVoice } from '../voice/index.ts';
import { createChatWork } from './chat-work.ts';
import { engineRuntimes } from './engine-runtimes.ts';
import type { Desktop } from './launch.ts';
import { getAppLocale, localeHandlers } from './locale.ts';
import { createMainWindow } from './main-window.ts';
import { createManagedModels } from './managed-models.ts';
import { createOwnHandlers } from './own-handlers.ts';
import { createQuitCleanup } from './quit-cleanup.ts';
import { runReadyChain } from './ready-chain.ts';
import { registerChannels } from './registry.ts';
import { skillConnection } from './skill-connection.ts';
import { createStageLog } from './stages.ts';
import { explainFailedStart } from './start-failure.ts';
import { isAllowedExternalUrl } from './web-addresses.ts';
import { serveWebPreviews } from './web-preview.ts';

/** The application, put together from its subsystems. Nothing happens before `startMainProcess`. */
export function createDesktop(platform: Platform, fallbacks: Fallbacks): Desktop {
  const { app, dialogs, requests, system } = platform;
  const stages = createStageLog();
  const dashboards = createDashboards({ resources: app.resources });
  const renewal = createEngineRenewal(dashboards, (profile) => chatRuns.isCarryingTurn(profile));
  const rootExit = createRootExit(app, dashboards);
  /** Raised at each save of the connection: what was read before may be of another engine. */
  let connectionRevision = 0;

  const { createWindow, activateMainWindow, getMainWindow } = createMainWindow({
    platform,
    stages,
    pageArguments: () => ({ 'quorvel-root-tag': rootTag(), ...voice.pageArguments() }),
    openExternalUrl,
    onShown: fallbacks.windowShown,
    onLoaded: () => {
      if (getArtifactCapabilities().distribution === 'online') announcements.startAnnouncementPolling();
    },
  });
  const send: SendEvent = (channel, ...payload) => getMainWindow()?.send(channel, ...payload) ?? false;

  const managedModels = createManagedModels(renewal, send);
  const announcements = createAnnouncements({ resources: app.resources, getMainWindow });
  const updater = createUpdater({ app, dialogs, send, getMainWindow, getAppLocale });
  const remote = createRemoteEngines({
    send,
    captureContext: captureDeletionContext,
    skillConnection: (revision) => skillConnection({ getConnectionConfig, getPublicConnectionConfig }, revision),
  });
  const mcp = createMcp(captureDeletionContext);
  const media = createMedia({ platform, rootUnavailable, openExternalUrl, readFar: remote.readMedia });
  const installation = createInstallation({
    resources: app.resources,
    userData: app.userData,
    rootUnavailable,
    getMainWindow,
    send,
    askPassword: dialogs.password,
    runtimes: engineRuntimes(dashboards),
    settleManagedModel: managedModels.afterInstallation,
    imported: backupImported,
  });
  const chatRuns = createChatRuns({
    captureContext: captureDeletionContext,
    getTuiGatewayClient: dashboards.getTuiGatewayClient,
    notify: system.notify,
    captureModelRequest: (profile, route) => intranet.captureModelRequest(profile, route),
    getMainWindow,
  });
  const voice = createVoice({ platform, dashboards, rootUnavailable, getMainWindow, getAppLocale });
  const messaging = createMessaging({
    resources: app.resources,
    send,
    captureLease: () => captureRootLease(rootUnavailable),
  });
  const engineIsChanging = () => authBusy() || isBackendUpdateInFlight();
  const intranet: Intranet = createIntranet({
    dashboards,
    rootUnavailable,
    retireRuntimes: () => rootExit.retireRuntimes(),
    checkEngine: installation.checkEngine,
    chatWork: () => chatWork.count(),
    modelsChanged() {
      send('model-library-changed');
      send('chat-readiness-invalidated');
    },
  });
  const chatWork = createChatWork({
    refused: () => engineIsChanging() || rootTransition.admitting || intranet.isAdopting(),
    pendingSends: chatRuns.pendingSends,
    ended: intranet.notifyReplyEnded,
  });

  const cleanup = createQuitCleanup(app, [
    { name: 'speech-preparation', run: cancelLocalSpeechPreparation, awaited: true },
    { name: 'gpt-live', run: voice.finishLiveCallsOnQuit },
    { name: 'intranet-report', run: intranet.finish, awaited: true },
    { name: 'intranet', run: intranet.stop },
    { name: 'engine-replacement', run: installation.abandonReplacement },
    { name: 'weixin-sign-in', run: messaging.cancelSignIn },
    { name: 'health', run: stopHealthPolling },
    { name: 'chat-aborts', run: chatRuns.abortAll },
    { name: 'remote-lines', run: remote.closeChats },
    { name: 'dashboards', run: dashboards.stopAllDashboards },
    { name: 'web-previews', run: platform.webViews.closeAll, awaited: true },
    { name: 'media', run: media.cleanupTempMediaFiles, awaited: true },
    { name: 'history', run: settleHistory, awaited: true },
    { name: 'ssh', run: remote.closeChats },
    { name: 'database', run: closeDbConnection },
    { name: 'gateway-renewals', run: renewal.renewWaitingGateways, awaited: true },
    { name: 'gateway-restarts', run: whenGatewayQueueIsEmpty, awaited: true },
    { name: 'dashboards-ended', run: dashboardsEnded, awaited: true },
    { name: 'engine-back', run: installation.abandonReplacement, awaited: true },
    { name: 'desktop-update', run: updater.installOnQuit, awaited: true },
  ]);

  /** Their end began some steps earlier; only here is it waited for. */
  async function dashboardsEnded(): Promise<void> {
    try {
      const { clean } = await dashboards.stopAllDashboards();
      if (!clean) console.error('[dashboard-gateway] quit cleanup unverified');
    } catch (error) {
      console.error('[dashboard-gateway] quit cleanup failed', error);
    }
  }

  function openExternalUrl(address: string): void {
    if (!isAllowedExternalUrl(address)) {
      console.warn('[SECURITY] Blocked unsafe external URL');
      return;
    }
    system.openAddress(address).catch((error) => console.error('[SECURITY] Failed to open external URL:', error));
  }

  function connectionSaved(): void {
    connectionRevision += 1;
    send('connection-config-changed', getPublicConnectionConfig());
    remote.connectionSaved();
    intranet.followPlace();
  }

  /** To the page it is as if another engine answered now: nothing that it has read still holds. */
  function backupImported(): void {
    intranet.stop(); // It begins anew with the imported files.
    connectionSaved();
    send('model-library-changed');
    send('chat-readiness-invalidated');
    void followProxy();
  }

  function profileSwitched(): void {
    mcp.scopes.profileSwitched();
    notifyProfileSwitched();
    void followProxy();
  }

  const networkChanged = (profile: string) => Promise.all([followProxy(), renewal.renewProfileWhenIdle(profile)]);

  function captureDeletionContext(): () => boolean {
    const lease = captureRootLease(rootUnavailable);
    const revision = connectionRevision;
    return () => lease() && connectionRevision === revision;
  }

  /** Before a profile is deleted: its server and its store hold files in the folder. */
  async function letGoOfProfile(profile: string): Promise<boolean> {
    const [server, privateServer, gatewayEnded] = await Promise.all([
      dashboards.stopDashboardAndKillWorkers({ kind: 'profile', profile }),
      dashboards.stopPrivateServer(profile),
      queueGatewayStop(profile),
    ]);
    closeDbConnection();
    return server.clean && privateServer.clean && gatewayEnded;
  }

  async function keysChanged(profile: string): Promise<void> {
    await renewal.renewProfileWhenIdle(profile);
    send('chat-readiness-invalidated');
  }

  function registerHandlers(): void {
    installRootLockIpcGuard(requests, rootUnavailable); // before the first handler: it guards those that follow
    const captureLease = () => captureRootLease(rootUnavailable);
    onRootEpochInvalidated(() => {
      chatWork.forgetAll();
      remote.closeChats();
      send('root-context-invalidated');
    });
    onManagedLoginRequiredChange((required) => send('relay-managed-login-required-changed', required));
    onModelCatalogChanged(managedModels.tellPage);
    onBackendSelfCheck((record) => {
      if (!rootUnavailable() && enginePlace() === 'local') send('backend-self-check-changed', record);
    });

    const modelSwitch = createModelSwitch({ dashboards, renewal, send });
    requests.listen('show-media-menu', media.showMediaMenu);
    voice.registerRealtimeVoice();
    requests.openPort('web-preview', serveWebPreviews(platform.webViews, rootUnavailable));
    const work = { activeRunCount: chatWork.count, hasActiveDashboardWork: () => dashboards.hasActiveDashboardWork() };
    registerChannels(requests, enginePlace, [
      { everywhere: createOwnHandlers({ platform, openExternalUrl }) },
      { everywhere: updater.handlers },
      { everywhere: fallbacks.handlers },
      { everywhere: chatWork.handlers },
      chatRuns.handlers,
      { everywhere: localeHandlers },
      { everywhere: attachmentHandlers },
      { everywhere: media.handlers },
      createProjectFileHandlers(system),
      { everywhere: relayHandlers },
      { everywhere: billingHandlers },
      createSignInHandlers({
        exit: rootExit,
        relayActive: () => managedRelayEnv(getActiveProfileNameSync()) !== null,
        reprovisionAfterLogin: renewal.reprovisionAfterLogin,
        revertAfterLogout: renewal.revertAfterLogout,
        migrateCatalogScope: migrateLocalCatalogSessionScope,
        notifyChatReadinessInvalidated: () => void send('chat-readiness-invalidated'),
        ...work,
      }),
      createOrganizationHandlers({ ...work, exit: rootExit, openAddress: system.openAddress, packaged: app.packaged }),
      createEngineFilesHandlers({ getAppLocale, engineIsChanging, networkChanged }),
      createProfileHandlers({
        rootUnavailable,
        isGatewayRunning,
        startGateway,
        profileSwitched,
        activateIntranet: intranet.activate,
        letGoOfProfile,
      }),
      createConfigHealthHandlers({ getAppLocale, keysChanged }),
      { everywhere: engineCommandHandlers },
      {
        everywhere: createProviderSignInHandlers({
          runOstrelAuthLogin,
          captureLease,
          openExternalUrl,
          copy: system.copy,
        }),
      },
      mcp.handlers,
      createOfficeHandlers({ packaged: app.packaged, captureLease, startGateway }),
      createRegistryHandlers({ packaged: app.packaged, scopes: mcp.scopes, captureContext: captureDeletionContext }),
      modelsHandlers,
      modelSwitch.handlers,
      { everywhere: createIntranetHandlers(intranet, { openExternalUrl, afterSync: modelSwitch.takeFirstBoxModel }) },
      createLibraryHandlers({ send, boxStatus: intranet.status, captureContext: captureDeletionContext }),
      remote.handlers,
      createHistoryHandlers({ getAppLocale, captureDeletionContext }),
      createGatewayHandlers({ dashboardRuntimeIdentity: dashboards.dashboardRuntimeIdentity }),
      createDashboardHandlers({ dashboards, rootUnavailable, getMainWindow, connectionSaved }),
      installation.handlers,
      messaging.handlers,
      boardHandlers,
      createScheduleHandlers({ dashboards }),
      voice.handlers,
      createSkillHandlers({
        resources: app.resources,
        dialogs,
        getAppLocale,
        skillConnection: (revision) => skillConnection({ getConnectionConfig, getPublicConnectionConfig }, revision),
      }),
    ]);
  }

  function openWindows(restricted: boolean): void {
    createWindow(restricted);
    app.onActivate(() => {
      if (!cleanup.quitting() && !getMainWindow()) createWindow(restricted);
    });
  }

  function startMainProcess(): void {
    const root = getRootState();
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
    explainFileErrorsIn(getAppLocale);
    explainRemoteErrorsIn(getAppLocale);
    keepReasoningPreferenceIn(app.userData);
    findSystemProxyWith(system.proxyFor);
    registerHandlers();
    app.onAllWindowsClosed(() => {
      if (process.platform !== 'darwin') app.quit();
    });
    cleanup.install();
    updater.checkSoon();

    stages.enter('ready-wait');
    app
      .start()
      .then(() =>
        runReadyChain({
          platform,
          stages,
          quitting: cleanup.quitting,
          openWindows,
          send,
          dashboards,
          installation,
          managedModels,
          intranet,
          rootExit,
        }),
      )
      .catch((error) => {
        stages.fail('ready-rejected');
        if (!cleanup.quitting()) explainFailedStart(platform, '[MAIN BOOT] Desktop startup failed safely', error);
      });
  }

  return {
    startMainProcess,
    activateMainWindow() {
      if (!cleanup.quitting()) return activateMainWindow();
      // Closed and opened again at once: this process can't come back, so another one follows it.
      app.relaunch();
      intranet.stop(); // That one sends the last report.
      return true;
    },
  };
}
