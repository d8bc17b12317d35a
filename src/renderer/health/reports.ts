import type { ConfigHealthReport } from '../../shared/engine/config-health.ts';

/** The reply as the report of `owner`. Throws for what is none, another profile's, or older than the one `held`. */
export function bindRequestedReport(
  reply: Partial<ConfigHealthReport> | null | undefined,
  owner: string,
  held?: ConfigHealthReport,
): ConfigHealthReport {
  if (!reply || !Number.isFinite(reply.ranAt) || !Array.isArray(reply.issues))
    throw new Error('configuration-health-report-unavailable');
  if (reply.profile && reply.profile !== owner) throw new Error('configuration-health-profile-mismatch');
  const report = { ...reply, profile: owner } as ConfigHealthReport;
  if (held && held.ranAt > report.ranAt) throw new Error('configuration-health-report-outdated');
  return report;
}
