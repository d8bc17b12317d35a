import { useI18n } from '../../i18n/index.ts';
import { Banner, Button } from '../../ui/index.ts';
import type { ChatTabs } from './tabs.ts';
import { useChatTabs } from './use-chat-tabs.ts';

/** Says that a conversation's history could not be read, and tries again. */
export function RestoreBanner({ tabs }: { tabs: ChatTabs }) {
  const { t } = useI18n();
  if (!useChatTabs(tabs).restoreError) return null;
  return (
    <Banner
      tone="bad"
      className="restore"
      actions={
        <Button size="small" onClick={() => tabs.retryRestore()}>
          {t('common.retry')}
        </Button>
      }
    >
      {t('common.errorMessage')}
    </Banner>
  );
}
