/*
 * Holds what is typed for an SSH connection and how the attempt went, and draws both as a form.
 * The hook owns the state; the view reads it and sends edits back through `change`. Connecting
 * reads the form, tests the login, saves the settings and then calls `onConnected`, in that order.
 */
import { useState } from 'react';
import { EMPTY_SSH_FORM, readSshForm, type SshErrors, SshFields, type SshForm } from '../../connection/index.ts';
import { useI18n } from '../../i18n/index.ts';
import { refusalOf } from '../../refusal.ts';
import { ConnectForm } from './connect-form.tsx';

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
  // Merges into the state held at that moment, so a change made after an await keeps what was
  // typed meanwhile. A key given as undefined clears that field.
  const change = (changes: Partial<Attempt>) => setAttempt((held) => ({ ...held, ...changes }));

  /** Saves nothing unless the login works and an engine is there. */
  async function handleConnectSsh(): Promise<void> {
    const { settings, errors } = readSshForm(attempt.form);
    // Set before the return below: a form with errors shows them and never turns busy.
    change({ errors, error: undefined, testing: !errors });
    if (!settings) return;
    const { host, port, username, keyPath, remotePort, localPort } = settings;
    try {
      // A failed test throws past the saving. `localPort` takes no part in the test and is only
      // saved.
      await window.ostrelAPI.testSshConnection(host, port, username, keyPath, remotePort);
      await window.ostrelAPI.setSshConfig(host, port, username, keyPath, remotePort, localPort);
      onConnected();
    } catch (error) {
      change({ error: t('settings.sshErrorFailed', { msg: refusalOf(error) }) });
    }
    // Reached after success and failure alike, or the form would stay busy.
    change({ testing: false });
  }

  return { ...attempt, change, handleConnectSsh };
}

/** Connects to the engine on a host that `ssh` can log in to. */
export function SshView({ attempt, onBack }: { attempt: ReturnType<typeof useSshAttempt>; onBack(): void }) {
  const { t } = useI18n();
  const { form, testing, errors, error, change, handleConnectSsh } = attempt;
  return (
    <ConnectForm
      title={t('settings.sshTitle')}
      subtitle={t('settings.sshSubtitle')}
      connectLabel={t(testing ? 'settings.testingSsh' : 'settings.connectSsh')}
      incomplete={!form.host.trim() || !form.username.trim()}
      testing={testing}
      error={error}
      onConnect={handleConnectSsh}
      onBack={onBack}
    >
      <SshFields
        value={form}
        onChange={(typed) => change({ form: typed, errors: undefined })}
        errors={errors}
        autoFocus
        hintKey="settings.sshHintWelcome"
      />
    </ConnectForm>
  );
}
