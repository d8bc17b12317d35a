import { useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { Banner, Button } from '../../ui/index.ts';

/** Lets the user point at an engine that is installed already, instead of installing one. */
export function useExistingInstallation() {
  const [outcome, setOutcome] = useState<'invalid' | 'adopted'>();

  async function choose(): Promise<void> {
    const api = window.ostrelAPI;
    try {
      const folder = await api.selectFolder();
      if (folder) setOutcome((await api.adoptOstrelHome(folder)) ? 'adopted' : 'invalid');
    } catch {
      setOutcome('invalid'); // whatever it was, nothing has been chosen
    }
  }

  return { outcome, choose };
}

export function ExistingInstallationSet() {
  const { t } = useI18n();
  return (
    <>
      <Banner tone="ok">{t('install.useExistingDone')}</Banner>
      <div className="do">
        <Button kind="primary" size="large" autoFocus onClick={() => window.ostrelAPI.quitApp()}>
          {t('install.useExistingQuitBtn')}
        </Button>
      </div>
    </>
  );
}
