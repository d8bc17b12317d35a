/*
 * Runs a QR sign-in for one profile and shows its progress, from loading through the code and the
 * scan to success or failure. An effect starts the login and feeds `step` from two sources: status
 * events while it runs, and the final reply with the credentials. Success is shown after
 * `onConfirmed` has resolved. Closing the dialog, changing the profile or retrying runs the
 * cleanup, which cancels the login.
 */
import encodeQR from 'qr';
import { useEffect, useEffectEvent, useMemo, useState } from 'react';
import type { WeixinCredentials, WeixinQrEvent } from '../../shared/messaging/records.ts';
import { joined, useI18n } from '../i18n/index.ts';
import { Banner, Button, Dialog, Spinner } from '../ui/index.ts';
import { failureText } from './words.ts';

interface WeixinQrModalProps {
  profile: string;
  /** The sign-in has succeeded only once this has stored them. */
  onConfirmed(credentials: WeixinCredentials): Promise<void>;
  onClose(): void;
}

export function WeixinQrModal({ profile, onConfirmed, onClose }: WeixinQrModalProps) {
  const { t } = useI18n();
  const [step, setStep] = useState<WeixinQrEvent>({ status: 'loading' });
  // Its value has no meaning of its own. Raising it makes the effect clean up the old login and
  // start another.
  const [retryNonce, setRetryNonce] = useState(0);
  // Reads the latest `onConfirmed` without making it a dependency, so a parent that passes a new
  // function on each render doesn't restart the login.
  const confirmed = useEffectEvent(onConfirmed);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a retry is a new start.
  useEffect(() => {
    const api = window.ostrelAPI;
    // Belongs to this run of the effect. After cleanup, late events and replies of the old login
    // can't overwrite the step of a new one.
    let active = true;
    const show = (next: WeixinQrEvent) => active && setStep(next);
    show({ status: 'loading' });
    // Listening begins before the login starts, so that no early event is missed. A success event
    // is passed over here, because the credentials still have to be stored.
    const stopListening = api.onWeixinQrStatus(
      (event) => ['qr', 'scaned', 'failed'].includes(event.status) && show(event),
    );
    api
      .startWeixinQrLogin(undefined, profile)
      .then(async (reply) => {
        if (!reply.ok) throw new Error(reply.error);
        // Credentials that arrive after cleanup are dropped. If storing them throws, the catch
        // below shows the failure and success is skipped.
        if (active) await confirmed(reply.credentials);
        show({ status: 'success' });
      })
      .catch((failure) => show({ status: 'failed', reason: failureText(failure, t) }));
    return () => {
      active = false;
      stopListening();
      api.cancelWeixinQrLogin().catch(() => {}); // the runner's watchdog ends it then
    };
  }, [profile, retryNonce]);

  const { status } = step;
  return (
    <Dialog
      open
      className="weixin-sign-in"
      title={t('gateway.weixinQr.scanLogin')}
      closeLabel={t('common.close')}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>{t(status === 'success' ? 'common.done' : 'gateway.weixinQr.cancel')}</Button>
          {status === 'failed' && (
            <Button kind="primary" onClick={() => setRetryNonce(retryNonce + 1)}>
              {t('gateway.weixinQr.retry')}
            </Button>
          )}
        </>
      }
    >
      {(status === 'loading' || status === 'scaned') && (
        <p role="status" className="ends">
          <Spinner />
          {t(status === 'loading' ? 'gateway.weixinQr.loading' : 'gateway.weixinQr.scanned')}
        </p>
      )}
      {status === 'qr' && <CodeToScan key={`${step.qrcode_img_content} ${step.expires_in}`} step={step} />}
      {status === 'success' && <Banner tone="ok">{t('gateway.weixinQr.confirmed')}</Banner>}
      {status === 'failed' && (
        <Banner tone="bad">{joined(t('gateway.weixinQr.failed'), step.reason || t('gateway.signInFailed'))}</Banner>
      )}
    </Dialog>
  );
}

/**
 * Draws the code and counts down its lifetime. The parent's key holds content and lifetime, so a
 * new code mounts this afresh and the countdown starts from its own `expires_in`.
 */
function CodeToScan({ step: { qrcode_img_content: text, expires_in } }: { step: WeixinQrEvent }) {
  const { t } = useI18n();
  const [countdown, setCountdown] = useState(typeof expires_in === 'number' ? expires_in : undefined);
  const picture = useMemo(() => {
    try {
      return text && `data:image/svg+xml,${encodeURIComponent(encodeQR(text, 'svg'))}`;
    } catch {
      return undefined; // too long for a code; the next one may fit
    }
  }, [text]);

  useEffect(() => {
    // Each tick sets up the next one. A lifetime of 2 shows 2, 1 and 0, then stops; without a
    // numeric lifetime no timer runs and no seconds are shown.
    if (!countdown || countdown < 0) return;
    const timer = setTimeout(() => setCountdown(countdown - 1), 1000);
    return () => clearTimeout(timer);
  }, [countdown]);

  return (
    <>
      {picture && (
        <span className="qr">
          <img src={picture} width={208} height={208} alt={t('gateway.weixinQr.imageLabel')} />
        </span>
      )}
      <p className="num">{joined(t('gateway.weixinQr.scanPrompt'), countdown !== undefined && `(${countdown}s)`)}</p>
    </>
  );
}
