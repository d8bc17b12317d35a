/*
 * Follows the store of one sign-in: a spinner while it runs, then a banner for success or failure,
 * with the engine's output below as soon as there is some. It only displays that state. Starting
 * and ending the sign-in is up to the caller, whose `onClose` serves the button both as cancel and
 * as close.
 */
import { useEffect, useRef } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { useStore } from '../../store.ts';
import { Banner, Button, Dialog, Spinner } from '../../ui/index.ts';
import type { ProviderSignIn } from './provider-sign-in.ts';

interface OAuthLoginModalProps {
  open: boolean;
  providerLabel: string;
  signIn: ProviderSignIn;
  onClose(): void;
}

/** What the engine says during a sign-in, and how it ended. Only the user closes it. */
export function OAuthLoginModal({ open, providerLabel, signIn, onClose }: OAuthLoginModalProps) {
  const { t } = useI18n();
  const { status, log, error } = useStore(signIn.state);
  const output = useRef<HTMLPreElement>(null);
  // Output is added at the end of the log, so each change scrolls there. While the log is empty,
  // the `pre` is not rendered and the ref is null.
  useEffect(() => {
    if (log && output.current) output.current.scrollTop = output.current.scrollHeight;
  }, [log]);
  return (
    <Dialog
      open={open}
      onClose={onClose}
      title={`${t('providers.oauth.signIn')} — ${providerLabel}`}
      closeLabel={t('common.close')}
      footer={<Button onClick={onClose}>{t(status === 'running' ? 'common.cancel' : 'common.close')}</Button>}
    >
      {status === 'running' && (
        <p className="ends">
          <Spinner />
          {t('providers.oauth.runningHint')}
        </p>
      )}
      {status === 'success' && <Banner tone="ok">{t('providers.oauth.successHint')}</Banner>}
      {status === 'error' && <Banner tone="bad">{error || t('providers.oauth.failed')}</Banner>}
      {log && (
        <pre ref={output} className="code sign-in-log" role="log">
          {log}
        </pre>
      )}
    </Dialog>
  );
}
