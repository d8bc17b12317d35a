import { givenRelayTokenIsStale, injectDashboardRuntimeSnapshot } from '../cloud/index.ts';
import { privateServerClients } from '../gateway/index.ts';
import { createWorkQuestion } from '../processes/index.ts';
import { createDashboardActivity } from './activity/index.ts';
import { createClosedDoor } from './closed-door.ts';
import { createFirstSubmit } from './first-submit/index.ts';
import { isCurrentDashboard } from './identity.ts';
import { endLeftoverServers } from './leftover.ts';
import { createPrivateServers } from './private/servers.ts';
import { createDashboardRegistry } from './registry.ts';
import { createDashboardStart, dashboardRuntimeIdentityNeedsRestart, type StartParts } from './start.ts';
import { getDashboardStatus } from './status.ts';
import { createDashboardStop } from './stop.ts';

interface DashboardsOptions extends Pick<StartParts, 'relayTokenArrived'> {
  /** Folder of what ships beside the application; it tells the genuine engine from a changed one. */
  resources?: string;
  readyLimitMs?: number;
}

/** Only a server that hangs takes so long. A slow computer would never have one if its tries were cut off. */
const READY_LIMIT_MS = 180_000;

/** The dashboard servers of this application run: one for each profile that was asked for. */
export function createDashboards({
  resources,
  readyLimitMs = READY_LIMIT_MS,
  relayTokenArrived,
}: DashboardsOptions = {}) {
  const registry = createDashboardRegistry();
  const { prepareFirstSubmit, issueDesktopFirstSubmitProof } = createFirstSubmit(registry, resources);
  let closing: Promise<{ clean: boolean }> | undefined;
  const { endServer, endEverything, ...stop } = createDashboardStop(registry);
  const activity = createDashboardActivity(registry);
  const messages = createClosedDoor();
  const mayServerWork = createWorkQuestion(activity.isServerAtWork);
  const { stopPrivateServersOnQuit, ...privateServers } = createPrivateServers(readyLimitMs);
  const start = createDashboardStart({
    registry,
    readyLimitMs,
    endServer,
    closing: () => closing !== undefined,
    mayServerWork,
    whileNoneIsSent: messages.whileClosed,
    prepareFirstSubmit,
    relayTokenArrived,
  });

  /**
   * For the end of the application: no server starts from now on, and those that run end with their workers.
   * Every call gives the same promise, so that the quit can begin this early and await it last.
   */
  function stopAllDashboards(): Promise<{ clean: boolean }> {
    closing ??= Promise.all([endEverything(), stopPrivateServersOnQuit()]).then((ended) => ({
      clean: ended.every(({ clean }) => clean),
    }));
    return closing;
  }

  /** The profiles whose servers have other credentials than they would get now. */
  function dashboardProfilesNeedingRelayRestart(): string[] {
    const isStale = (key: string) => {
      const entry = registry.live(key);
      if (!entry) return false;
      try {
        const { runtimeIdentity } = injectDashboardRuntimeSnapshot({ ...process.env }, key);
        return (
          dashboardRuntimeIdentityNeedsRestart(runtimeIdentity, entry.runtimeIdentity) ||
          givenRelayTokenIsStale(entry.givenRelayToken)
        );
      } catch {
        return true; // no credentials can be given now, so the ones it has are out of date
      }
    };
    return registry
      .keys()
      .filter(isStale)
      .sort((a, b) => a.localeCompare(b));
  }

  return {
    ...start,
    ...stop,
    ...privateServers,
    ...activity,
    /** For whoever would end them: neither ever rejects. */
    isDashboardAtWork: async (profile: string, sure?: boolean) =>
      registry.isStarting(profile) || mayServerWork(profile, sure),
    isPrivateServerAtWork: createWorkQuestion(
      async (profile) => (await privateServerClients.get(profile)?.hasObservedActivity()) === true,
    ),
    /** For whoever ends a chats' server that is idle, from the last question on. */
    whileNoneIsSent: messages.whileClosed,
    /** A message that goes now meets no server that is just being ended. */
    whenMayBeSent: messages.whenOpen,
    dashboardProfilesNeedingRelayRestart,
    /** Whether the profile's server was given another token than the present one. */
    hasOldRelayToken: (profile: string) => givenRelayTokenIsStale(registry.live(profile)?.givenRelayToken),
    stopAllDashboards,
    endLeftoverServers,
    issueDesktopFirstSubmitProof,
    /** Whether the identity that a page was given names the profile's present server. */
    namesPresentDashboard: (profile: string, identity: string) => {
      const entry = registry.live(profile);
      return entry !== undefined && isCurrentDashboard(entry, profile, identity);
    },
    getDashboardStatus: (profile?: string) => getDashboardStatus(registry, profile),
    /** Of the chats' servers and the private ones. */
    givenSettings: () => [...registry.givenSettings(), ...privateServers.givenSettings()],
    dashboardRuntimeIdentity: (key: string) => registry.live(key)?.runtimeIdentity,
  };
}

export type Dashboards = ReturnType<typeof createDashboards>;
