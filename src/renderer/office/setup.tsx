/*
 * Offers the installation and shows its progress, log and failure. The parent hears of the
 * beginning before the request goes out, and of the end only after success, so a failed attempt
 * stays on show and can be repeated.
 */
import { useEffect, useState } from 'react';
import type { KavrinSetupProgress, OfficeFailure } from '../../shared/office.ts';
import { whileBusy } from '../../shared/while-busy.ts';
import { useI18n } from '../i18n/index.ts';
import { nameInQuitQuestion } from '../quitting/index.ts';
import { Banner, Button, Empty, Progress } from '../ui/index.ts';
import { describeFailure, failureOf } from './failure.ts';

interface OfficeSetupProps {
  onBegin(): void;
  onDone(): Promise<unknown>;
}

export function OfficeSetup({ onBegin, onDone }: OfficeSetupProps) {
  const { t } = useI18n();
  const [busy, setBusy] = useState(false);
  // Before the first report the bar assumes step 1 and stands at 0.5 of 2; step 2 moves it to 1.5.
  // The last report outlives the request, which keeps its log readable after a failure.
  const [progress, setProgress] = useState<KavrinSetupProgress>();
  const [failure, setFailure] = useState<OfficeFailure>();
  // What the subscription returns becomes the effect's cleanup.
  useEffect(() => window.ostrelAPI.onKavrinSetupProgress(setProgress), []);

  async function install() {
    setFailure(undefined);
    onBegin();
    const forget = nameInQuitQuestion(() => ({ text: t('office.cutOff') }));
    // `failureOf` turns a rejection into a value, and the entry in the quit question is withdrawn
    // either way.
    const failed = await failureOf(window.ostrelAPI.kavrinSetup()).finally(forget);
    if (failed) setFailure(failed);
    else await onDone();
  }

  return (
    <div className="stack">
      {failure && (
        <Banner tone="bad">
          {t('office.setupFailed')}: <bdi>{describeFailure(failure, t)}</bdi>
        </Banner>
      )}
      <Empty icon="building" title={t(busy ? 'office.installTitle' : 'office.setupTitle')}>
        <p>{t('office.setupDesc1')}</p>
        <p>{t('office.setupDesc2')}</p>
        <Button kind="primary" busy={busy} onClick={() => whileBusy(setBusy, install)}>
          {t('office.installKavrin')}
        </Button>
      </Empty>
      {busy && <Progress label={t('office.installTitle')} value={(progress?.step ?? 1) - 0.5} max={2} />}
      {progress && (
        <pre className="office-log" dir="ltr">
          {progress.log}
        </pre>
      )}
    </div>
  );
}
