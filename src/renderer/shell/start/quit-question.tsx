import { useEffect, useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { ConfirmDialog } from '../../ui/index.ts';

/** While it is shown, closing the window asks first. Quitting ends the installer, and the old engine stays. */
export function QuitQuestion() {
  const { t } = useI18n();
  const [asking, setAsking] = useState(false);

  useEffect(() => {
    function hold(event: BeforeUnloadEvent) {
      event.preventDefault();
      setAsking(true);
    }
    window.addEventListener('beforeunload', hold);
    return () => window.removeEventListener('beforeunload', hold);
  }, []);

  return (
    <ConfirmDialog
      open={asking}
      danger
      title={t('install.quit.title')}
      confirmLabel={t('install.quit.confirm')}
      cancelLabel={t('install.quit.stay')}
      onConfirm={() => window.ostrelAPI.quitApp()}
      onCancel={() => setAsking(false)}
    >
      {t('install.quit.text')}
    </ConfirmDialog>
  );
}
