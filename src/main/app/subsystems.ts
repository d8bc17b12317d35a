/*
 * Builds each subsystem once and wires them together by handing functions of one to another.
 * Several need each other, so some are reached through arrow functions that read a later `const`
 * only when called; calling one of these while the construction still runs would throw a
 * ReferenceError. The functions declared near the end are hoisted and can be passed on directly.
 * What goes to the page passes through `send`, and `connectionRevision` is the shared mark by
 * which work in progress learns that the connection was saved meanwhile.
 */
import { setTimeout as wait } from 'node:timers/promises';
import type { SendEvent } from '../../bridge/index.ts';
import type { Platform } from '../../platform/types.ts';
import { authBusy, isRelaunchPending, isRootLockedFast, rootTransition, rootUnavailable } from '../accounts/index.ts';
import { createAnnouncements } from '../announcements/index.ts';
import { createBackupHandlers } from '../backup/index.ts';
import { type Boxes, createBoxes } from '../boxes/index.ts';
import { createChatRuns } from '../chat-runs/index.ts';
import { createDashboards } from '../dashboard/index.ts';
import { createDrafts } from '../drafts/index.ts';
import { getConnectionConfig, getPublicConnectionConfig } from '../engine-files/index.ts';
import { createEngineRenewal, renewOwnGateway, takeUpGateways } from '../engine-renewal/index.ts';
import { isBackendUpdateInFlight } from '../engine-state/index.ts';
import type { Fallbacks } from '../fallbacks/index.ts';
import { createInstallation } from '../install/index.ts';
import { createMcp } from '../mcp/index.ts';
import { createMedia } from '../media/index.ts';
import { createMessaging } from '../messaging/index.ts';
import { followProxy } from '../network/index.ts';
import { createOutbox } from '../outbox/index.ts';
import { createRemoteEngines } from '../remote/index.ts';
import { createRootExit, type RootExit } from '../root-switch/index.ts';
import { captureRootLease, getArtifactCapabilities, rootOfGuestsAccount, rootTag } from '../roots/index.ts';
import { releaseBoxJobs } from '../schedules/index.ts';
import { createUpdater } from '../updater/index.ts';
import { createVoice } from '../voice/index.ts';
import { createAgentWork } from './agent-work.ts';
import { createChatWork } from './chat-work.ts';
import { engineRuntimes } from './engine-runtimes.ts';
import { getAppLocale } from './locale.ts';
import { createMainWindow } from './main-window.ts';
import { createManagedModels } from './managed-models.ts';
import { createSettingsFollowing } from './settings-following.ts';
import { skillConnection } from './skill-connection.ts';
import type { StageLog } from './stages.ts';
import { isAllowedExternalUrl } from './web-addresses.ts';

/**
 * Follows the object returned at the end, so leaving a subsystem out there also takes it from
 * `quitSteps` and the other users of this type.
 */
export type Subsystems = ReturnType<typeof createSubsystems>;

export const captureLease = () => captureRootLease(rootUnavailable);
/**
 * Asked afresh at each call; `chatWork` refuses messages while it holds.
 */
export const engineIsChanging = () => authBusy() || isBackendUpdateInFlight();
/**
 * Reads the connection at the moment of the call. Without a revision, connections of mode 'ssh'
 * and 'remote' are refused.
 */
export const currentSkillConnection = (revision?: string) =>
  skillConnection({ getConnectionConfig, getPublicConnectionConfig }, revision);

/** The subsystems that hold state, each given what it needs of the others. None of them does anything yet. */
export function createSubsystems(platform: Platform, fallbacks: Fallbacks, stages: StageLog) {
  const { app, dialogs, system } = platform;
  const dashboards = createDashboards({
    resources: app.resources,
    // `renewal` needs `dashboards` to be built and so comes after it; the arrow reads it when a
    // token arrives.
    relayTokenArrived: (): void => void renewal.handTokenOn(),
  });
  // `chatRuns` is created much further down. Passing its method directly would read it before it
  // exists.
  const isCarryingTurn = (profile: string) => chatRuns.isCarryingTurn(profile);
  const renewal = createEngineRenewal(dashboards, isCarryingTurn);
  const agentWork = createAgentWork(dashboards, { isCarryingTurn, chatCount: () => chatWork.count() });
  const outbox = createOutbox();
  const drafts = createDrafts(
    () => isRelaunchPending() || isRootLockedFast(),
    rootOfGuestsAccount,
    outbox.forgetReturned,
  );
  const exit = createRootExit(app, dashboards);
  // A copy of `exit` with only `relaunch` replaced. Whoever shall relaunch must be given this one,
  // since `exit.relaunch` itself doesn't close the drafts.
  const rootExit: RootExit = {
    ...exit,
    relaunch() {
      drafts.close(); // Already now: this process may be killed before its end.
      exit.relaunch();
    },
  };
  /** Raised at each save of the connection: what was read before may be of another engine. */
  let connectionRevision = 0;

  const mainWindow = createMainWindow({
    platform,
    stages,
    // A function rather than an object, because `voice` doesn't exist yet at this point.
    pageArguments: () => ({
      'quorvel-root-tag': rootTag(),
      'quorvel-outlives-window': platform.app.outlivesWindow,
      ...voice.pageArguments(),
    }),
    openExternalUrl,
    onShown: fallbacks.windowShown,
    onFocused: () => settings.windowFocused(),
    onLoaded: () => {
      void dashboards.endLeftoverServers(); // it asks each process of the machine, which holds up a window that starts
      if (getArtifactCapabilities().distribution === 'online') announcements.startAnnouncementPolling();
    },
  });
  const { getMainWindow } = mainWindow;
  // Looks the window up at each call, so nobody who holds `send` has to hear of a new window.
  // Without a window the event is dropped and the answer is false; it is not kept for later.
  const send: SendEvent = (channel, ...payload) => getMainWindow()?.send(channel, ...payload) ?? false;

  const managedModels = createManagedModels(renewal, send);
  const settings = createSettingsFollowing(renewal, send);
  const announcements = createAnnouncements({ resources: app.resources, getMainWindow });
  const updater = createUpdater({ app, dialogs, send, getMainWindow, getAppLocale });
  const remote = createRemoteEngines({
    send,
    captureContext: captureDeletionContext,
    skillConnection: currentSkillConnection,
  });
  const mcp = createMcp(captureDeletionContext);
  const media = createMedia({ platform, send, rootUnavailable, openExternalUrl, readFar: remote.readMedia });
  const runtimes = engineRuntimes(dashboards);
  const installation = createInstallation({
    resources: app.resources,
    userData: app.userData,
    rootUnavailable,
    getMainWindow,
    send,
    askPassword: dialogs.password,
    runtimes,
    ...agentWork,
    renewGateway: renewOwnGateway,
    settleManagedModel: managedModels.afterInstallation,
  });
  const backupHandlers = createBackupHandlers({
    rootUnavailable,
    runtimes,
    workOf: agentWork.workOf,
    hasSentSince: outbox.hasSentSince,
    // `boxes` is created below and needs `installation`, so here it can only be reached at the
    // call.
    countUsageBefore: (profile, work) => boxes.countUsageBefore(profile, work),
    imported: backupImported,
  });
  const chatRuns = createChatRuns({
    captureContext: captureDeletionContext,
    getPrivateServerClient: dashboards.getPrivateServerClient,
    notify: system.notify,
    captureModelRequest: (profile, route) => boxes.captureModelRequest(profile, route),
    getMainWindow,
  });
  const voice = createVoice({ platform, dashboards, rootUnavailable, getMainWindow, getAppLocale });
  const messaging = createMessaging({
    resources: app.resources,
    send,
    captureLease,
  });
  const boxes: Boxes = createBoxes({
    dashboards,
    rootUnavailable,
    retireRuntimes: () => rootExit.retireRuntimes(),
    checkEngine: installation.checkEngine,
    chatWork: () => chatWork.count(),
    releaseJobs: releaseBoxJobs,
    modelsChanged() {
      send('model-library-changed');
      send('chat-readiness-invalidated');
    },
  });
  // Stands after the others because it reads `chatRuns.pendingSends`, `dashboards.isServerAtWork`
  // and `boxes.notifyReplyEnded` right here. Whoever needs `chatWork` earlier, as `agentWork` and
  // `boxes` do, goes through an arrow function.
  const chatWork = createChatWork({
    refused: () => engineIsChanging() || rootTransition.admitting,
    async whenMayBeSent() {
      // Looks every 100 ms and sets no limit of its own: with an adoption of 250 ms the message
      // goes on at about 300 ms, and then still waits for the dashboards.
      while (boxes.isAdopting()) await wait(100); // None begins beside a message that waits.
      await dashboards.whenMayBeSent();
    },
    pendingSends: chatRuns.pendingSends,
    isServerAtWork: dashboards.isServerAtWork,
    ended: boxes.notifyReplyEnded,
  });

  function openExternalUrl(address: string): void {
    // A refused address is only logged, without the address itself, and the caller is not told.
    // The same holds when the desktop fails to open an allowed one.
    if (!isAllowedExternalUrl(address)) {
      console.warn('[SECURITY] Blocked unsafe external URL');
      return;
    }
    system.openAddress(address).catch((error) => console.error('[SECURITY] Failed to open external URL:', error));
  }

  function connectionSaved(): void {
    // Raised before anyone is told, so that contexts captured for the former connection are
    // already void when the page and the subsystems react.
    connectionRevision += 1;
    send('connection-config-changed', getPublicConnectionConfig());
    remote.connectionSaved();
    boxes.followPlace();
    takeUpGateways();
  }

  /** To the page it is as if another engine answered now: nothing that it has read still holds. */
  function backupImported(): void {
    // Has to come before `connectionSaved`, which calls `boxes.followPlace`; the other way round,
    // the stop would hit boxes that had just followed.
    boxes.stop(); // It begins anew with the imported files.
    connectionSaved();
    send('model-library-changed');
    send('chat-readiness-invalidated');
    void followProxy();
  }

  // Gives long work a question to ask before it acts: does what it began with still hold? Captured
  // at revision 3, it answers false once a save has made it 4, and stays so, as the number only
  // rises. The lease must hold as well.
  function captureDeletionContext(): () => boolean {
    const lease = captureLease();
    const revision = connectionRevision;
    return () => lease() && connectionRevision === revision;
  }

  // `announcements`, `runtimes` and the rest of `agentWork` are left out on purpose of use: they
  // serve only the wiring above.
  return {
    mainWindow,
    send,
    openExternalUrl,
    connectionSaved,
    captureDeletionContext,
    dashboards,
    isAgentAtWork: agentWork.isAgentAtWork,
    renewal,
    rootExit,
    managedModels,
    settings,
    updater,
    remote,
    mcp,
    media,
    installation,
    backupHandlers,
    chatRuns,
    chatWork,
    voice,
    messaging,
    outbox,
    drafts,
    boxes,
  };
}
