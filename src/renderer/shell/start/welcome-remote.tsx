import { useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { Banner, Button, Field, Form, Input, SecretInput, SubmitButton, toast } from '../../ui/index.ts';
import { OstrelLogo } from './logo.tsx';

interface Attempt {
  url: string;
  key: string;
  testing?: boolean;
  urlError?: string;
  error?: string;
}

/** Kept above the view, so that what was typed is still there after a look at another one. */
export function useRemoteAttempt(onConnected: () => void) {
  const { t } = useI18n();
  const [attempt, setAttempt] = useState<Attempt>({ url: '', key: '' });
  const change = (changes: Partial<Attempt>) => setAttempt((held) => ({ ...held, ...changes }));

  /** Saves nothing unless an engine answers there. Answers why not. */
  async function connect(url: string, key: string): Promise<string | undefined> {
    const api = window.ostrelAPI;
    const [answers, finding] = await Promise.all([
      api.testRemoteConnection(url, key, 'auto'),
      api.inspectRemoteConnection(url, key, 'auto'),
    ]);
    const isSilent = finding?.code === 'unreachable' || finding?.code === 'timeout';
    if (finding && !finding.usable && !isSilent) return finding.text;
    if (!answers || isSilent) return t('settings.remoteErrorConnection');
    await api.setConnectionConfig('remote', url, key);
    // It outlasts this screen: what is missing is felt only on the next.
    if (finding) toast(finding.text, { id: 'remote-finding', tone: 'warn', durationMs: null });
    onConnected();
    return undefined;
  }

  async function handleConnectRemote(): Promise<void> {
    const url = attempt.url.trim();
    if (!url) return change({ urlError: t('settings.remoteErrorUrl'), error: undefined });
    change({ testing: true, urlError: undefined, error: undefined });
    const error = await connect(url, attempt.key.trim()).catch(() => t('settings.remoteErrorFailed'));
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
    <main className="screen">
      <div className="column">
        <header>
          <OstrelLogo size={44} />
          <h1>{t('welcome.connectRemoteTitle')}</h1>
          <p className="read">{t('welcome.connectRemoteSubtitle')}</p>
        </header>
        <Form onSubmit={handleConnectRemote}>
          <Field label={t('welcome.remoteServerUrl')} error={urlError}>
            <Input
              type="url"
              className="code"
              autoFocus
              spellCheck={false}
              placeholder="http://192.168.1.100:8642"
              value={url}
              onChange={({ target }) => change({ url: target.value })}
            />
          </Field>
          <Field label={t('welcome.remoteApiKey')} help={t('welcome.remoteHint')}>
            <SecretInput
              placeholder={t('welcome.remoteApiKeyPlaceholder')}
              value={key}
              onChange={({ target }) => change({ key: target.value })}
            />
          </Field>
          <div className="do">
            <SubmitButton size="large">{t(testing ? 'welcome.testingConnection' : 'welcome.connect')}</SubmitButton>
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
