import { useEffect, useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { readItem, writeItem } from '../../storage.ts';
import { Banner, IconButton } from '../../ui/index.ts';

const CLOSED_KEY = 'quorvel-hidden-account-closed';

/** In the offline edition, where an account's conversations are out of reach: says where they are, until it is closed. */
export function HiddenAccountBanner() {
  const { t } = useI18n();
  const [shown, setShown] = useState(false);
  useEffect(() => {
    if (readItem(CLOSED_KEY)) return;
    window.ostrelAPI.dataRootStatus().then(
      (root) => setShown(root?.hidesAccount === true),
      () => {}, // the screens work without it
    );
  }, []);
  if (!shown) return null;
  function close() {
    setShown(false);
    writeItem(CLOSED_KEY, '1');
  }
  return (
    <Banner
      tone="info"
      className="announcement"
      actions={<IconButton icon="close" label={t('common.close')} onClick={close} />}
    >
      {t('common.hiddenAccount')}
    </Banner>
  );
}
