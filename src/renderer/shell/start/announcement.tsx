import { useEffect, useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { Banner, IconButton, type Tone } from '../../ui/index.ts';

interface Announcement {
  id: string;
  text: string;
  level: 'success' | 'warning' | 'error' | 'info';
}

const tones: Record<Announcement['level'], Tone> = { success: 'ok', warning: 'warn', error: 'bad', info: 'info' };

let early: Announcement | null = null;

/** For the page's first script: the notice is sent once the page has loaded, which may be before anything is drawn. */
export function keepEarlyAnnouncement(): void {
  window.ostrelAPI.onAnnouncement((next) => (early = next as Announcement));
}

/** The maker's latest notice, above the main screen until it is closed. It comes once, so it is kept until it can be `shown`. */
export function AnnouncementBanner({ shown }: { shown: boolean }) {
  const { t } = useI18n();
  const [announcement, setAnnouncement] = useState<Announcement | null>(null);
  useEffect(() => {
    setAnnouncement(early);
    return window.ostrelAPI.onAnnouncement((next) => setAnnouncement(next as Announcement));
  }, []);
  if (!announcement || !shown) return null;
  return (
    <Banner
      tone={tones[announcement.level] ?? 'info'}
      className="announcement"
      actions={<IconButton icon="close" label={t('common.closeAnnouncement')} onClick={() => setAnnouncement(null)} />}
    >
      {announcement.text}
    </Banner>
  );
}
