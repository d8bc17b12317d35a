/*
 * Shows a job's present model and address beside those of the route it would move to, and pins the
 * new route once that is confirmed. The caller looks up the route beforehand, so the dialog only
 * compares, warns and sends. A refusal stays in the open dialog; success has the jobs read again
 * and then closes it.
 */
import { useState } from 'react';
import type { CronJob } from '../../shared/engine/schedules.ts';
import { isSameModelAndEndpoint, type ModelRoute } from '../../shared/models/model-route.ts';
import { useI18n } from '../i18n/index.ts';
import { providerLabelKey } from '../providers/index.ts';
import { refusalOf } from '../refusal.ts';
import { Banner, Facts, FormDialog } from '../ui/index.ts';

interface ModelDialogProps {
  job: CronJob;
  route: ModelRoute;
  profile: string;
  reload(): Promise<unknown>;
  onClose(): void;
}

/** Another route may mean that somebody else pays, so old and new stand side by side. */
export function ModelDialog({ job, route, profile, reload, onClose }: ModelDialogProps) {
  const { t } = useI18n();
  const [error, setError] = useState('');
  // The placeholder is both shown and compared, so a job without a pinned model enters the
  // comparison as '--'.
  const oldProvider = job.provider?.trim() || '--';
  const oldModel = job.model?.trim() || '--';
  // Left empty instead of '--', because `address` turns an empty one into the words for the
  // default address.
  const oldBaseUrl = job.base_url?.trim() ?? '';
  // Blocks the submit button and turns the billing warning into a plain note.
  const unchanged = isSameModelAndEndpoint({ provider: oldProvider, model: oldModel, baseUrl: oldBaseUrl }, route);
  const code = (text: string) => <span className="code">{text}</span>;
  const model = (provider: string, name: string) => code(`${t(providerLabelKey(provider))} · ${name}`);
  const address = (url: string) => (url ? code(url) : t('schedules.defaultServiceAddress'));

  async function handleConfirmModelChange() {
    setError('');
    const result = await window.ostrelAPI
      .pinCronJobModel(job.id, route, profile)
      .catch((failure) => ({ success: false, error: refusalOf(failure) }));
    if (!result.success) return setError(result.error || t('schedules.pinFailed'));
    // Before closing, so the row behind has been read anew by the time the dialog is gone.
    await reload();
    onClose();
  }

  return (
    <FormDialog
      open
      title={t('schedules.changeModelTitle')}
      submitLabel={t('schedules.confirmModelChange')}
      submitDisabled={unchanged}
      error={error}
      onSubmit={handleConfirmModelChange}
      onClose={onClose}
    >
      <p className="soft">
        <bdi>{job.name}</bdi>
      </p>
      <Facts
        facts={[
          [t('schedules.currentTaskModel'), model(oldProvider, oldModel)],
          [t('schedules.newTaskModel'), model(route.provider, route.model)],
          [t('schedules.currentTaskEndpoint'), address(oldBaseUrl)],
          [t('schedules.newTaskEndpoint'), address(route.baseUrl)],
        ]}
      />
      <Banner tone={unchanged ? 'info' : 'warn'}>
        {t(unchanged ? 'schedules.modelRouteUnchanged' : 'schedules.billingChangeWarning')}
      </Banner>
    </FormDialog>
  );
}
