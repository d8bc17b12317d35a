import type { ConfigHealthReport } from '../../shared/engine/config-health.ts';

const CONFIG_HEALTH_UPDATED_EVENT = 'ostrel-config-health-updated';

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

/** Hands a report that was just read to the banners of its profile. */
export function publishConfigHealthReport(report: ConfigHealthReport): void {
  window.dispatchEvent(new CustomEvent(CONFIG_HEALTH_UPDATED_EVENT, { detail: report }));
}

export function onConfigHealthReport(listener: (report: ConfigHealthReport) => void): () => void {
  const hear = (event: Event) => listener((event as CustomEvent<ConfigHealthReport>).detail);
  window.addEventListener(CONFIG_HEALTH_UPDATED_EVENT, hear);
  return () => window.removeEventListener(CONFIG_HEALTH_UPDATED_EVENT, hear);
}
