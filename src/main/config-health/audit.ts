import type { ConfigHealthIssue, ConfigHealthReport } from '../../shared/engine/config-health.ts';
import { pendingJournals } from '../boxes/index.ts';
import { loadCommandSecrets } from '../engine-files/index.ts';
import { enginePaths, profileHome, profilePaths } from '../profile-paths/index.ts';
import { askPipe } from '../shared-files/index.ts';
import {
  type Check,
  checkActiveModelKeyPresence,
  checkApiServerKey,
  checkFilesReadable,
  checkNonAsciiCredentials,
  checkRuntimeEnvKeyMismatch,
  finding,
  type Say,
} from './checks.ts';

/** The start settles every journal that it can; with one that is left, the box stays switched off. */
const checkBoxJournals: Check = (profile, say) => {
  const locations = pendingJournals(enginePaths.OSTREL_HOME);
  return locations.length > 0 ? [finding('INTRANET_RECOVERY_REQUIRED', profile, say, { locations })] : [];
};

const CHECKS: Check[] = [
  checkFilesReadable,
  checkBoxJournals,
  checkApiServerKey,
  checkActiveModelKeyPresence,
  checkRuntimeEnvKeyMismatch,
  checkNonAsciiCredentials,
];

export function createAudit(say: Say) {
  /** By the profile's home. */
  const lastRuns = new Map<string, { findings: string; ranAt: number }>();

  /** A report keeps its time for as long as its findings are the same: by that time a banner knows it was dismissed. */
  function reportOf(profile: string, issues: ConfigHealthIssue[]): ConfigHealthReport {
    const findings = JSON.stringify(issues.map(({ code, severity, context }) => [code, severity, context]));
    const last = lastRuns.get(profileHome(profile));
    const ranAt = last?.findings === findings ? last.ranAt : Math.max(Date.now(), (last?.ranAt ?? 0) + 1);
    lastRuns.set(profileHome(profile), { findings, ranAt });
    const count = (severity: string) => issues.filter((issue) => issue.severity === severity).length;
    return {
      ranAt,
      profile,
      issues,
      summary: { errors: count('error'), warnings: count('warning'), infos: count('info') },
    };
  }

  async function runConfigHealthCheck(profile: string, { askAgain = false } = {}): Promise<ConfigHealthReport> {
    const [{ failure }] = await Promise.all([
      loadCommandSecrets(profile, askAgain ? 0 : undefined),
      askAgain && askPipe(profilePaths(profile).envFile),
    ]);
    const issues = CHECKS.flatMap((check) => {
      try {
        return check(profile, say);
      } catch (error) {
        // Mostly a file that can't be opened, which is a finding of its own.
        console.warn('[config-health] a check did not run:', (error as Error).message);
        return [];
      }
    });
    if (failure) {
      const about = { detail: say(`commandFailures.${failure}`), locations: [profilePaths(profile).configFile] };
      issues.push(
        finding('SECRETS_COMMAND_FAILED', profile, say, { ...about, fixLocation: 'config.yaml', context: { failure } }),
      );
    }
    return reportOf(profile, issues);
  }

  return { runConfigHealthCheck, emptyReport: (profile: string) => reportOf(profile, []) };
}
