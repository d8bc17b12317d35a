import { useI18n } from '../../i18n/index.ts';
import { useStore } from '../../store.ts';
import { AppModal, AppModalTitle, Spinner } from '../../ui/index.ts';
import { useDesktopUpdate } from './store.ts';

/** Covers the window while the update is installed: the engine has ended by then, and what is typed would be lost. */
export function InstallingUpdate() {
  const { t } = useI18n();
  const { state } = useStore(useDesktopUpdate());
  return (
    <AppModal open={state === 'installing'} className="ask" role="alertdialog" onOpenChange={() => {}}>
      <header>
        <AppModalTitle>{t('desktop.update.installing')}</AppModalTitle>
        <Spinner />
      </header>
      <div className="body">{t('desktop.update.installingText')}</div>
    </AppModal>
  );
}
