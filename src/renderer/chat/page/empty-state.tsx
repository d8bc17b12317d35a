import { useI18n } from '../../i18n/index.ts';

/** What a chat shows before its first message. */
export function ChatEmptyState() {
  const { t } = useI18n();
  return (
    <header className="start">
      <h1>{t('chat.emptyTitle')}</h1>
      <p className="soft">{t('chat.emptyHint')}</p>
    </header>
  );
}
