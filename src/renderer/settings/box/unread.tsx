import { useState } from 'react';
import type { BoxStatus } from '../../../shared/boxes/status.ts';
import { useI18n } from '../../i18n/index.ts';
import { useBoxPolling } from '../../use-box-polling.ts';
import { questionsOf } from './questions.tsx';

const POLL_MS = 5000;

async function hasNews(status: BoxStatus, profile: string): Promise<boolean | undefined> {
  const { getIntranetStatus, intranetPresentation } = window.ostrelAPI;
  const contextOf = (status: BoxStatus) =>
    status.profile === profile && status.snapshot ? status.contextId : undefined;
  const context = contextOf(status);
  if (!context) return false;
  if (status.snapshot && questionsOf(status.snapshot).length > 0) return true;
  const { unreadNoticeIds } = await intranetPresentation('unread', context);
  // The box may be another one by now.
  if (contextOf(await getIntranetStatus()) !== context) return false;
  return unreadNoticeIds && unreadNoticeIds.length > 0;
}

/** Whether the profile's box has a notice that the user hasn't read, or a question. */
export function useBoxUnread(profile: string, enabled: boolean): boolean {
  const [unreadIn, setUnreadIn] = useState<string>();
  useBoxPolling(
    async (status) => {
      // The dot stays as it is until an answer comes.
      const unread = status && (await hasNews(status, profile).catch(() => undefined));
      if (unread !== undefined) setUnreadIn(unread ? profile : undefined);
    },
    POLL_MS,
    enabled,
  );
  return enabled && unreadIn === profile;
}

export function BoxUnreadDot() {
  const { t } = useI18n();
  return <span className="dot" role="img" aria-label={t('settings.intranet.hasUnread')} />;
}
