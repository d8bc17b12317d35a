import { useState } from 'react';
import { EMPTY_SSH_FORM, readSshForm, type SshErrors, SshFields, type SshForm } from '../../connection/index.ts';
import { useI18n } from '../../i18n/index.ts';
import { refusalOf } from '../../refusal.ts';
import { Banner, Button, Form, SubmitButton } from '../../ui/index.ts';
import { OstrelLogo } from './logo.tsx';

interface Attempt {
  form: SshForm;
  testing?: boolean;
  errors?: SshErrors;
  error?: string;
}

/** Kept above the view, so that what was typed is still there after a look at another one. */
export function useSshAttempt(onConnected: () => void) {
  const { t } = useI18n();
  const [attempt, setAttempt] = useState<Attempt>({ form: EMPTY_SSH_FORM });
  const change = (changes: Partial<Attempt>) => setAttempt((held) => ({ ...held, ...changes }));

  /** Saves nothing unless the login works and an engine is there. */
  async function handleConnectSsh(): Promise<void> {
    const { settings, errors } = readSshForm(attempt.form);
    change({ errors, error: undefined, testing: !errors });
    if (!settings) return;
    const { host, port, username, keyPath, remotePort, localPort } = settings;
    try {
      await window.ostrelAPI.testSshConnection(host, port, username, keyPath, remotePort);
      await window.ostrelAPI.setSshConfig(host, port, username, keyPath, remotePort, localPort);
      onConnected();
    } catch (error) {
      change({ error: t('settings.sshErrorFailed', { msg: refusalOf(error) }) });
    }
    change({ testing: false });
  }

  return { ...attempt, change, handleConnectSsh };
}

/** Connects to the engine on a host that `ssh` can log in to. */
export function SshView({ attempt, onBack }: { attempt: ReturnType<typeof useSshAttempt>; onBack(): void }) {
  const { t } = useI18n();
  const { form, testing, errors, error, change, handleConnectSsh } = attempt;
  return (
    <main className="screen">
      <div className="column">
        <header>
          <OstrelLogo size={44} />
          <h1>{t('settings.sshTitle')}</h1>
          <p className="read">{t('settings.sshSubtitle')}</p>
        </header>
        <Form onSubmit={handleConnectSsh}>
          <SshFields
            value={form}
            onChange={(typed) => change({ form: typed })}
            errors={errors}
            autoFocus
            hintKey="settings.sshHintWelcome"
          />
          <div className="do">
            <SubmitButton size="large" disabled={!form.host.trim() || !form.username.trim()}>
              {t(testing ? 'settings.testingSsh' : 'settings.connectSsh')}
            </SubmitButton>
            <Button kind="quiet" size="large" disabled={testing} onClick={onBack}>
              {t('common.back')}
            </Button>
          </div>
          {error && (
            <Banner tone="bad" className="lines">
              {error}
            </Banner>
          )}
        </Form>
      </div>
    </main>
  );
}
