import { readItem, writeItem } from '../storage.ts';

const DISMISS_STORAGE_KEY = 'ostrel-config-health-dismissed';

function readDismissedReports(): { profile: string; ranAt: number }[] {
  try {
    const stored = [JSON.parse(readItem(DISMISS_STORAGE_KEY) ?? '[]')].flat();
    return stored.filter((stamp) => typeof stamp?.profile === 'string' && Number.isFinite(stamp.ranAt));
  } catch {
    return []; // not ours: the banner shows once more
  }
}

/** The time of the profile's last report that was dismissed; reports up to it stay away. */
export function readDismissedReportStamp(profile: string): number | null {
  const times = readDismissedReports().flatMap((stamp) => (stamp.profile === profile ? stamp.ranAt : []));
  return times.length > 0 ? Math.max(...times) : null;
}

export function rememberDismiss(ranAt: number, profile: string): void {
  const others = readDismissedReports().filter((stamp) => stamp.profile !== profile);
  writeItem(DISMISS_STORAGE_KEY, JSON.stringify([...others, { profile, ranAt }]));
}
