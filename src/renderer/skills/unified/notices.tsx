/*
 * Turns the page's messages into banners. An error suppresses the notice of success, while the
 * failure to read the installed skills is shown independently of both.
 */
import { useI18n } from '../../i18n/index.ts';
import { Banner, Button } from '../../ui/index.ts';
import { raise } from '../../window-events.ts';
import { failureText, rejection } from '../failure-text.ts';
import type { Loaded } from './lists.ts';
import type { Messages } from './use-actions.ts';

const goToChat = () => raise('navigation:goto', 'chat');

/** How the last action ended, and why the installed skills are missing. */
export function Notices({ messages, unread }: { messages: Messages; unread: Loaded['installedError'] }) {
  const { t } = useI18n();
  // `canUseInstalled` matters only along with a visible notice, to which it adds a hint and the
  // button that leads to the chat.
  const { error, notice, canUseInstalled } = messages;
  // The cause is kept as it was thrown; `rejection` brings it into the form that `failureText` can
  // put into words.
  const cause = unread && rejection(unread.cause);
  return (
    <>
      {error && (
        <Banner tone="bad" reveal>
          {error}
        </Banner>
      )}
      {cause && (
        <Banner tone="bad">
          {t('skills.loadFailed')}
          <p className="note soft">{failureText(cause)}</p>
        </Banner>
      )}
      {notice && !error && (
        <Banner
          tone="ok"
          actions={
            canUseInstalled && (
              <Button size="small" onClick={goToChat}>
                {t('skills.useInChat')}
              </Button>
            )
          }
        >
          {notice}
          {canUseInstalled && <p className="note soft">{t('skills.useInChatHint')}</p>}
        </Banner>
      )}
    </>
  );
}
