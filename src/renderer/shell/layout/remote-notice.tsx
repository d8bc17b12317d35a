import { useI18n } from '../../i18n/index.ts';
import { useSettingsModal } from '../../settings/index.ts';
import { Button, Empty } from '../../ui/index.ts';

/** In place of a page that needs the engine's files, which an engine behind an address doesn't show. */
export function RemoteNotice({ featureKey, hintKey }: { featureKey: string; hintKey?: string }) {
  const { t } = useI18n();
  const { openSettings } = useSettingsModal();
  return (
    <Empty icon="globe" title={t('profiles.remoteNotice.title', { feature: t(featureKey) })}>
      {t('profiles.remoteNotice.text')}
      {hintKey && <p>{t(hintKey)}</p>}
      <Button onClick={() => openSettings('connection')}>{t('remote.openSettings')}</Button>
    </Empty>
  );
}
