import { textOf } from '../../shared/record.ts';
import { fetchFeed } from '../network/index.ts';

const MAX_TEXT_LEN = 500;
const LEVELS = ['success', 'warning', 'error'] as const;

interface Announcement {
  id: string;
  text: string;
  level: (typeof LEVELS)[number] | 'info';
}

const trimmed = (raw: unknown) => textOf(raw).trim();
const normalizeLevel = (raw: unknown) =>
  LEVELS.find((level) => typeof raw === 'string' && level === raw.toLowerCase()) ?? 'info';

function parseTime(raw: unknown): number | null {
  const time = Date.parse(trimmed(raw));
  return Number.isNaN(time) ? null : time;
}

/** The entries whose time covers `now`. One that is malformed costs the others nothing. */
export function activeAnnouncements(payload: unknown, now: number): Announcement[] {
  const entries = (payload as { announcements?: unknown } | null)?.announcements;
  if (!Array.isArray(entries)) return [];
  return entries.flatMap((entry) => {
    const [id, text] = [trimmed(entry?.id), trimmed(entry?.text)];
    if (!id || !text) return [];
    if (now < (parseTime(entry.starts_at) ?? now) || now >= (parseTime(entry.expires_at) ?? Infinity)) return [];
    return [{ id, text: text.slice(0, MAX_TEXT_LEN), level: normalizeLevel(entry.level) }];
  });
}

/** The first document that can be read as JSON; null when no mirror has one. */
export async function fetchFirstReachable(addresses: string[]): Promise<unknown> {
  for (const address of addresses) {
    try {
      return await fetchFeed(address);
    } catch {
      // That is what the next mirror is for.
    }
  }
  return null;
}
