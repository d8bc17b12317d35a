import { useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { plainAddress } from '../../plain-signs.ts';
import { dismissToast, Field, Input, SecretInput, toast } from '../../ui/index.ts';
import { ConnectForm } from './connect-form.tsx';

interface Attempt {
  url: string;
  key: string;
  testing?: boolean;
  urlError?: string;
  error?: string;
}

/** It outlasts this screen, as what is missing is felt only on the next; a connection that is saved anew has its own test. */
function warnUntilChanged(finding: string): void {
  const id = toast(finding, { id: 'remote-finding', tone: 'warn', durationMs: null });
  const stopListening = window.ostrelAPI.onConnectionConfigChanged(() => {
    stopListening();
    dismissToast(id);
  });
}

/** Kept above the view, so that what was typed is still there after a look at another one. */
export function useRemoteAttempt(onConnected: () => void) {
  const { t } = useI18n();
  const [attempt, setAttempt] = useState<Attempt>({ url: '', key: '' });
  const change = (changes: Partial<Attempt>) => setAttempt((held) => ({ ...held, ...changes }));

  /** Saves nothing unless an engine answers there. Answers why not. No key means the one that is saved for the address. */
  async function connect(url: string, key: string | undefined): Promise<string | undefined> {
    const api = window.ostrelAPI;
    const [answers, finding] = await Promise.all([
      api.testRemoteConnection(url, key, 'auto'),
      api.inspectRemoteConnection(url, key, 'auto'),
    ]);
    const isSilent = finding?.code === 'unreachable' || finding?.code === 'timeout';
    if (finding && !finding.usable && !isSilent) return finding.text;
    if (!answers || isSilent) return t('settings.remoteErrorConnection');
    await api.setConnectionConfig('remote', url, key);
    if (finding) warnUntilChanged(finding.text);
    onConnected();
    return undefined;
  }

  async function handleConnectRemote(): Promise<void> {
    const url = plainAddress(attempt.url);
    if (!url) return change({ urlError: t('settings.remoteErrorUrl'), error: undefined });
    change({ testing: true, urlError: undefined, error: undefined });
    const error = await connect(url, attempt.key.trim() || undefined).catch(() => t('settings.remoteErrorFailed'));
    change({ testing: false, error });
  }

  return { ...attempt, change, handleConnectRemote };
}

interface RemoteViewProps {
  attempt: ReturnType<typeof useRemoteAttempt>;
  onBack(): void;
}

/** Connects to an engine by its address. */
export function RemoteView({ attempt, onBack }: RemoteViewProps) {
  const { t } = useI18n();
  const { url, key, testing, urlError, error, change, handleConnectRemote } = attempt;
  return (
    <ConnectForm
      title={t('welcome.connectRemoteTitle')}
      subtitle={t('welcome.connectRemoteSubtitle')}
      connectLabel={t(testing ? 'welcome.testingConnection' : 'welcome.connect')}
      testing={testing}
      error={error}
      onConnect={handleConnectRemote}
      onBack={onBack}
    >
      <Field label={t('welcome.remoteServerUrl')} help={t('welcome.remoteUrlHint')} error={urlError}>
        <Input
          type="url"
          className="code"
          autoFocus
          spellCheck={false}
          placeholder="http://192.168.1.100:8642"
          value={url}
          onChange={({ target }) => change({ url: target.value, urlError: undefined })}
        />
      </Field>
      <Field label={t('welcome.remoteApiKey')} help={t('welcome.remoteHint')}>
        <SecretInput
          placeholder={t('welcome.remoteApiKeyPlaceholder')}
          value={key}
          onChange={({ target }) => change({ key: target.value })}
        />
      </Field>
    </ConnectForm>
  );
}
