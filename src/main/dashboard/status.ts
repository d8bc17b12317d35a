import type { DashboardStatus } from '../../shared/dashboard/status.ts';
import { redactInstallerText } from '../engine-state/index.ts';
import { profileOrActive } from '../profile-paths/index.ts';
import { dashboardLogPath } from './log-file.ts';
import { unsupportedReasonForLocalSpawn } from './program.ts';
import type { DashboardRegistry } from './registry.ts';

/** What is known of a profile's server; starts nothing. One that isn't proved ready yet counts as not running. */
export function getDashboardStatus(registry: DashboardRegistry, profile?: string): DashboardStatus {
  const key = profileOrActive(profile);
  const entry = registry.live(key);
  if (entry?.ready) {
    const { connection } = entry;
    return {
      supported: true,
      running: true,
      connection: { ...connection, alreadyRunning: true },
      logPath: connection.logPath,
    };
  }
  const unsupported = unsupportedReasonForLocalSpawn();
  return unsupported
    ? { supported: false, running: false, error: redactInstallerText(unsupported) }
    : { supported: true, running: false, logPath: dashboardLogPath(key) };
}
