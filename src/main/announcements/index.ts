/** The maker's notices: each is shown once in a run, for as long as the feed lists it. */
import type { AppWindow } from '../../platform/types.ts';
import { readMakerMirrors } from '../roots/index.ts';
import { activeAnnouncements, fetchFirstReachable } from './feed.ts';

/**
 * Six hours, or 21,600,000 ms.
 */
const POLL_INTERVAL_MS = 6 * 60 * 60 * 1000;

interface AnnouncementParts {
  resources: string;
  getMainWindow(): Pick<AppWindow, 'closed' | 'send'> | undefined;
}

export function createAnnouncements({ resources, getMainWindow }: AnnouncementParts) {
  // Holds ids alone, so a notice whose text changes under the same id is not shown again.
  const shownThisSession = new Set<string>();
  let pollTimer: NodeJS.Timeout | undefined;

  async function pollOnce(): Promise<void> {
    const window = getMainWindow();
    // Returning before the fetch marks nothing as shown, so a later poll can still bring these
    // notices.
    if (!window || window.closed) return;
    const { mirrors } = await readMakerMirrors(resources);
    // When no mirror answers the feed is null, which activeAnnouncements turns into an empty list.
    const feed = await fetchFirstReachable(mirrors.map((mirror) => `${mirror}/announcements.json`));
    for (const announcement of activeAnnouncements(feed, Date.now())) {
      if (shownThisSession.has(announcement.id)) continue;
      shownThisSession.add(announcement.id);
      window.send('announcement-show', announcement);
    }
  }

  function startAnnouncementPolling(): void {
    // A second call keeps the running timer.
    if (pollTimer) return;
    void pollOnce();
    // The interval first fires after six hours, hence the separate poll above; unref keeps the
    // timer from holding the process open.
    pollTimer = setInterval(pollOnce, POLL_INTERVAL_MS).unref();
  }

  return { pollOnce, startAnnouncementPolling };
}
