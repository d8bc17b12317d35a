import { MESSAGING_PLATFORM_CATALOG } from '../../../shared/messaging/catalog.ts';
import { useI18n } from '../../i18n/index.ts';
import { platformName } from '../../messaging/index.ts';

/** A messenger's conversation stands among the user's own chats, and would look just as private. */
export function MessengerNote({ source }: { source: string }) {
  const { t } = useI18n();
  const id = source.replace('_callback', '');
  const name = MESSAGING_PLATFORM_CATALOG.find((it) => it.id === id)?.name ?? id;
  return <p className="above-composer note soft">{t('chat.messengerNote', { name: platformName({ id, name }, t) })}</p>;
}
