import { endProcessTrees } from '../processes/index.ts';
import { profileOrActive } from '../profile-paths/index.ts';
import { type DashboardRegistry, dashboardProcessHasExited, type ManagedDashboard } from './registry.ts';

/** A profile is "default" or a name; an absent one is the active profile. */
type DashboardStopScope =
  { kind: 'all' } | { kind: 'profile'; profile?: string } | { kind: 'profiles'; profiles: readonly string[] };

export function createDashboardStop(registry: DashboardRegistry) {
  /** What is being ended now. A server may be gone from the registry while its workers still resist. */
  const underWay = new Set<Promise<{ clean: boolean }>>();

  /** Ends the servers with everything they started; `clean` says that nothing of them is left. */
  function stopDashboardAndKillWorkers(scope: DashboardStopScope = { kind: 'all' }): Promise<{ clean: boolean }> {
    return endServers(() => keysOf(scope).flatMap((key) => registry.live(key) ?? []));
  }

  function keysOf(scope: DashboardStopScope): string[] {
    if (scope.kind === 'all') return registry.keys();
    return scope.kind === 'profile'
      ? [profileOrActive(scope.profile)]
      : [...new Set(scope.profiles.map(profileOrActive))];
  }

  const stopDashboard = async (profile?: string) =>
    (await stopDashboardAndKillWorkers({ kind: 'profile', profile })).clean;

  const endServer = (entry: ManagedDashboard) => endServers(() => [entry]);

  /** Ends all servers, and waits for those too that somebody else had begun to end. */
  async function endEverything(): Promise<{ clean: boolean }> {
    void stopDashboardAndKillWorkers();
    const ended = await Promise.all(underWay);
    return { clean: ended.every(({ clean }) => clean) };
  }

  function endServers(servers: () => ManagedDashboard[]): Promise<{ clean: boolean }> {
    const ended = endProcessTrees(
      () => servers().flatMap(({ proc }) => (proc.pid && !dashboardProcessHasExited(proc) ? [proc.pid] : [])),
      () => {
        for (const { proc } of servers()) proc.kill();
      },
    );
    underWay.add(ended);
    const forget = () => void underWay.delete(ended);
    ended.then(forget, forget);
    return ended;
  }

  return { stopDashboardAndKillWorkers, stopDashboard, endServer, endEverything };
}
