import { realpathSync } from 'node:fs';
import { isRemoteMode } from '../../engine-state/index.ts';
import { gatewayOwnershipProbe } from '../../processes/index.ts';
import { enginePaths, profileHome, profileOrActive } from '../../profile-paths/index.ts';
import type { DashboardRegistry, ManagedDashboard } from '../registry.ts';
import { readWindowsDashboardRuntime, type WindowsDashboardRuntime } from '../windows-server.ts';
import { readDesktopServeActivity } from './over-http.ts';
import { readDashboardActivity } from './over-socket.ts';

const STRANGER = 'not the server that was started';

/** What the servers are doing. "Unknown" is an error, never "idle": callers then leave the server as it is. */
export function createDashboardActivity(registry: DashboardRegistry) {
  const keysOf = (profile?: string) => (profile === undefined ? registry.keys() : [profileOrActive(profile)]);
  const isStarting = (profile?: string) =>
    registry.isStarting(profile === undefined ? undefined : profileOrActive(profile));

  /** Whether the profile has a server or soon will; without a profile: whether any has. */
  function hasDashboardRuntimeForAdoption(profile?: string): boolean {
    return isStarting(profile) || keysOf(profile).some((key) => registry.live(key));
  }

  /** Whether the profile's server is at work; without a profile: whether any is. Rejects when one doesn't say. */
  async function hasActiveDashboardWork(profile?: string): Promise<boolean> {
    return isStarting(profile) || isServerAtWork(profile);
  }

  /** The same without servers that are only starting. One at work counts, whatever another keeps silent about. */
  async function isServerAtWork(profile?: string): Promise<boolean> {
    const servers = keysOf(profile).flatMap((key) => registry.live(key) ?? []);
    const answers = servers.map(({ connection }) => readDashboardActivity(connection.wsUrl));
    const isAtWork = answers.map(async (answer) => {
      if (!(await answer)) throw new Error('idle');
      return true;
    });
    return Promise.any(isAtWork).catch(async () => (await Promise.all(answers)).includes(true));
  }

  /** The same, proved to come from the very process that was started for the profile. */
  async function hasActiveDashboardAdoptionWork(profile: string): Promise<boolean> {
    try {
      return await readProvenActivity(profileOrActive(profile));
    } catch (cause) {
      throw new Error('desktop-activity-unavailable', { cause });
    }
  }

  async function readProvenActivity(key: string): Promise<boolean> {
    if (registry.isStarting(key)) return true;
    const entry = registry.live(key);
    if (!entry || !isAsStarted(entry, key)) throw new Error(STRANGER);
    const { token, baseUrl, pid } = entry.connection;

    const before = await serverOf(entry);
    const known = entry.serveIdentity;
    if (known && (known.pid !== before?.pid || known.startTime !== before.startTime)) throw new Error(STRANGER);
    const connection = { token, baseUrl, pid: before?.pid ?? pid, profile: entry.connection.profile };
    const active = await readDesktopServeActivity(connection, realpathSync(entry.profileHome));

    const after = await serverOf(entry);
    if (JSON.stringify(after) !== JSON.stringify(before) || !isAsStarted(entry, key)) throw new Error(STRANGER);
    if (after && entry.launcherIdentity) {
      entry.launcherIdentity.startTime ??= after.launcherStartTime;
      entry.serveIdentity = { pid: after.pid, startTime: after.startTime };
    }
    return active;
  }

  /** Still the profile's server, and nothing that it was started for has changed. */
  function isAsStarted(entry: ManagedDashboard, key: string): boolean {
    const { connection, proc } = entry;
    return (
      !isRemoteMode() &&
      registry.live(key) === entry &&
      entry.identityRoot === enginePaths.OSTREL_HOME &&
      entry.profileHome === profileHome(key) &&
      (connection.profile ?? 'default') === key &&
      connection.pid === proc.pid
    );
  }

  /** On Windows the server may be another process than the one that was started; elsewhere undefined. */
  async function serverOf({
    launcherIdentity,
    connection,
  }: ManagedDashboard): Promise<WindowsDashboardRuntime | undefined> {
    if (process.platform !== 'win32') return undefined;
    const found =
      launcherIdentity &&
      (await readWindowsDashboardRuntime(launcherIdentity, connection.port ?? 0, gatewayOwnershipProbe));
    if (!found) throw new Error(STRANGER);
    return found;
  }

  return { hasDashboardRuntimeForAdoption, hasActiveDashboardWork, isServerAtWork, hasActiveDashboardAdoptionWork };
}
