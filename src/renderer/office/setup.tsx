import { useEffect, useState } from 'react';
import type { KavrinSetupProgress } from '../../shared/office.ts';
import { useI18n } from '../i18n/index.ts';
import { refusalOf } from '../refusal.ts';
import { Banner, Button, Empty, Progress } from '../ui/index.ts';

export function OfficeSetup({ onDone }: { onDone(): Promise<unknown> }) {
  const { t } = useI18n();
  const [busy, setBusy] = useState(false);
  const [progress, setProgress] = useState<KavrinSetupProgress>();
  const [failure, setFailure] = useState('');
  useEffect(() => window.ostrelAPI.onKavrinSetupProgress(setProgress), []);

  async function install() {
    setBusy(true);
    setFailure('');
    const result = await window.ostrelAPI.kavrinSetup().catch((error) => ({ success: false, error: refusalOf(error) }));
    if (result.success) await onDone();
    else setFailure(result.error);
    setBusy(false);
  }

  return (
    <div className="stack">
      {failure && (
        <Banner tone="bad">
          {t('office.setupFailed')}: <bdi>{failure}</bdi>
        </Banner>
      )}
      <Empty icon="building" title={t(busy ? 'office.installTitle' : 'office.setupTitle')}>
        {t('office.setupDesc1')} {t('office.setupDesc2')}
      </Empty>
      <Button kind="primary" busy={busy} onClick={install}>
        {t('office.installKavrin')}
      </Button>
      {busy && <Progress label={t('office.installTitle')} value={(progress?.step ?? 1) - 0.5} max={2} />}
      {progress && (
        <pre className="office-log" dir="ltr">
          {progress.log}
        </pre>
      )}
    </div>
  );
}
