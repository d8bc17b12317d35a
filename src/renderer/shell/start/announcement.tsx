import { useEffect, useState } from 'react';
import { Banner, IconButton, type Tone } from '../../ui/index.ts';

interface Announcement {
  id: string;
  text: string;
  level: 'success' | 'warning' | 'error' | 'info';
}

const tones: Record<Announcement['level'], Tone> = { success: 'ok', warning: 'warn', error: 'bad', info: 'info' };

/** The maker's latest notice, above the main screen until it is closed. */
export function AnnouncementBanner() {
  const [announcement, setAnnouncement] = useState<Announcement | null>(null);
  useEffect(() => window.ostrelAPI.onAnnouncement((next) => setAnnouncement(next as Announcement)), []);
  if (!announcement) return null;
  return (
    <Banner
      tone={tones[announcement.level] ?? 'info'}
      className="announcement"
      actions={<IconButton icon="close" label="关闭公告" onClick={() => setAnnouncement(null)} />}
    >
      {announcement.text}
    </Banner>
  );
}
