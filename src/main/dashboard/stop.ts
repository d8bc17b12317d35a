import { resolveGatewayProfile } from '../engine-files/index.ts';
import { endProcessTrees } from '../gateway/index.ts';
import { type DashboardRegistry, dashboardProcessHasExited, type ManagedDashboard } from './registry.ts';

/** A profile is "default" or a name; an absent one is the active profile. */
export type DashboardStopScope =
  { kind: 'all' } | { kind: 'profile'; profile?: string } | { kind: 'profiles'; profiles: readonly string[] };

export function createDashboardStop(registry: DashboardRegistry) {
  /** Ends the servers with everything they started; `clean` says that nothing of them is left. */
  function stopDashboardAndKillWorkers(scope: DashboardStopScope = { kind: 'all' }): Promise<{ clean: boolean }> {
    return endServers(() => keysOf(scope).flatMap((key) => registry.live(key) ?? []));
  }

  function keysOf(scope: DashboardStopScope): string[] {
    if (scope.kind === 'all') return registry.keys();
    return scope.kind === 'profile'
      ? [resolveGatewayProfile(scope.profile)]
      : [...new Set(scope.profiles.map(resolveGatewayProfile))];
  }

  const stopDashboard = async (profile?: string) =>
    (await stopDashboardAndKillWorkers({ kind: 'profile', profile })).clean;

  return { stopDashboardAndKillWorkers, stopDashboard };
}

export const endServer = (entry: ManagedDashboard) => endServers(() => [entry]);

function endServers(servers: () => ManagedDashboard[]): Promise<{ clean: boolean }> {
  return endProcessTrees(
    () => servers().flatMap(({ proc }) => (proc.pid && !dashboardProcessHasExited(proc) ? [proc.pid] : [])),
    () => {
      for (const { proc } of servers()) proc.kill();
    },
  );
}
