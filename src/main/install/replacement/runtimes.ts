import type { BackendUpdateDiagnostic } from '../../../shared/engine/diagnostics.ts';
import { createInstallDesktopInventoryBudget, type InventoryBudget } from '../../processes/index.ts';
import { killBackendLockers, type LockerDiagnostic } from '../lockers/index.ts';
import { causeLine, type Tell, updateFailure, updateWarning } from './notices.ts';
import type { StartAfterReplacement } from './proof.ts';

type Phase = BackendUpdateDiagnostic['phase'];
type Cause = BackendUpdateDiagnostic['cause'];

interface StopResult {
  clean: boolean;
  cause?: Cause;
}

/** What a replacement needs of those who own the engine's processes. */
export interface EngineRuntimes {
  /** Clean when no other instance of the application runs. */
  exclusive(budget: InventoryBudget): Promise<StopResult>;
  /** Ends the servers that this application started, with their workers: of one profile, or all. */
  stopDashboards(profile?: string): Promise<{ clean: boolean }>;
  startAfterReplacement: StartAfterReplacement;
  /** The profiles that have a gateway, or a record of one. `complete` is false when some couldn't be looked at. */
  gatewayProfiles(): { profiles: string[]; complete: boolean };
  /** It comes back by itself once nobody holds its profile or the engine. */
  stopGateway(profile: string): Promise<StopResult>;
}

/**
 * Stops what this application knows of, through its owners. Only another running instance ends the run: whatever else
 * is left, the sweep of the process table finds.
 */
export async function stopTrackedBackendRuntimes(runtimes: EngineRuntimes, phase: Phase, tell: Tell): Promise<void> {
  let inventory: unknown;
  const budget = createInstallDesktopInventoryBudget((observation) => {
    inventory = observation;
  });
  function judge(component: BackendUpdateDiagnostic['component'], { clean, cause }: StopResult): void {
    if (clean) return;
    const diagnostic = { phase, component, cause: cause ?? 'retirement-unverified', inventory };
    if (cause === 'other-desktop-alive') throw updateFailure(diagnostic, tell);
    updateWarning(diagnostic, tell, component === 'desktop-inventory' ? 'inventory-incomplete' : 'stop-incomplete');
  }

  judge('desktop-inventory', await runtimes.exclusive(budget));
  const { profiles, complete } = runtimes.gatewayProfiles();
  if (!complete)
    updateWarning(
      { phase, component: 'gateway-retirement', cause: 'identity-unavailable' },
      tell,
      'records-unreadable',
    );

  const unverified = (): StopResult => ({ clean: false }); // a stop that throws says no more than that
  const [dashboards, ...gateways] = await Promise.all([
    runtimes.stopDashboards().catch(unverified),
    ...profiles.map((profile) => runtimes.stopGateway(profile).catch(unverified)),
  ]);
  judge('dashboard-retirement', dashboards);
  for (const stop of gateways) judge('gateway-retirement', stop);
}

/** Ends whatever still runs from the installation. Fails the run only for a process that can't be ended. */
export async function retireProgramLockers(phase: Phase, tell: Tell): Promise<void> {
  let locker: LockerDiagnostic | undefined;
  const diagnostic = () => ({ phase, component: 'program-lockers', cause: 'retirement-unverified', locker }) as const;
  try {
    await killBackendLockers((first) => {
      locker = first;
    });
  } catch {
    // `locker` says what it was, in words that may leave this process.
    console.warn(causeLine(diagnostic()));
    throw updateFailure(diagnostic(), tell, 'backend-locker-cleanup-unverified');
  }
  if (locker) updateWarning(diagnostic(), tell, 'lockers-unverified');
}
