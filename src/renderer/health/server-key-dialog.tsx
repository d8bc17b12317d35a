/*
 * Asks for a key, saves it for the profile and has the configuration audited again. The new report
 * goes out as a window event, so whoever listens learns of it without a link to this dialog. It
 * closes only when both steps succeed; otherwise the typed key stays with the error below it.
 */
import { useState } from 'react';
import { useI18n } from '../i18n/index.ts';
import { plainly, refusalOf } from '../refusal.ts';
import { Button, Field, FormDialog, InputGroup } from '../ui/index.ts';
import { raise } from '../window-events.ts';
import { bindRequestedReport } from './reports.ts';

/** Sets the key of a profile's gateway; the main process restarts each running gateway whose key changes. */
export function ServerKeyDialog({ profile, onClose }: { profile: string; onClose(): void }) {
  const { t } = useI18n();
  // Closing only starts the exit; `onClose` is called when that is complete, so the owner should
  // not unmount the dialog earlier.
  const [open, setOpen] = useState(true);
  const [key, setKey] = useState('');
  const [error, setError] = useState('');

  async function handleSaveApiKey(): Promise<void> {
    const api = window.ostrelAPI;
    // Names the step under way for the `catch`. If the save went through but the audit throws, the
    // error speaks of the audit.
    let failure = 'settingsPanes.keyNotSaved';
    setError('');
    try {
      // A plain `false` is a refusal without a reason, so only the general text is shown.
      if (!(await api.setEnv('API_SERVER_KEY', key.trim(), profile))) return setError(t(failure));
      failure = 'diagnose.errors.rerun';
      // No held report is passed, so age is not checked here; listeners compare it with their own.
      raise('ostrel-config-health-updated', bindRequestedReport(await api.rerunConfigHealth(profile), profile));
      setOpen(false);
    } catch (cause) {
      setError(`${t(failure)}\n${plainly(refusalOf(cause))}`);
    }
  }

  return (
    <FormDialog
      open={open}
      className="server-key-dialog"
      onClose={() => setOpen(false)}
      onExitComplete={onClose}
      title={t('diagnose.apiKeyModal.title')}
      onSubmit={handleSaveApiKey}
      submitLabel={t('common.save')}
      submitDisabled={!key.trim()}
      error={error}
    >
      <p className="soft">{t('diagnose.apiKeyModal.description')}</p>
      <Field label={t('diagnose.apiKeyModal.label')} help={t('diagnose.apiKeyModal.hint')}>
        <InputGroup
          className="code"
          spellCheck={false}
          placeholder={t('diagnose.apiKeyModal.placeholder')}
          value={key}
          onChange={({ target }) => setKey(target.value)}
          end={
            <Button size="small" kind="quiet" onClick={() => setKey(crypto.randomUUID())}>
              {t('diagnose.apiKeyModal.autoGenerate')}
            </Button>
          }
        />
      </Field>
    </FormDialog>
  );
}
