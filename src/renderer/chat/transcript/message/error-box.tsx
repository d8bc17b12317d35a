/*
 * Turns a failed message into a banner. A used-up balance is checked first: once enough money is
 * known to be there, a neutral note replaces the error and nothing below it is drawn. Otherwise
 * the banner holds either the image limit's explanation or advice with the reason, followed by the
 * buttons whose callbacks were supplied.
 */
import { useState } from 'react';
import { LOW_BALANCE_YUAN, useMoneyLeft } from '../../../account/index.ts';
import { useI18n } from '../../../i18n/index.ts';
import { useArtifactDistribution } from '../../../settings/index.ts';
import { Banner, Button } from '../../../ui/index.ts';
import { adviceFor, failureInWords, wordsOfAdvice } from '../../failures/index.ts';
import type { BubbleMessage, ImageCountRecovery } from '../../rows/index.ts';
import type { RowActions } from '../actions.ts';
import { Folded } from './notes.tsx';

interface ErrorBoxProps {
  msg: BubbleMessage;
  actions: RowActions;
  /** The conversation stands at this error, so that doing something about it makes sense. */
  offersRecovery: boolean;
}

/** Why a turn failed, and the ways out. */
export function ErrorBox({ msg, actions, offersRecovery }: ErrorBoxProps) {
  const { imageCountRecovery: recovery, errorAction } = msg;
  const { t } = useI18n();
  // Of an earlier run, only the words are left.
  const isUsedUp = errorAction?.kind === 'top-up' || msg.error === t('errors.balanceExhausted');
  // Without accounts it can only be the balance with the model's provider, which nobody tops up here.
  const hasAccounts = useArtifactDistribution() !== 'offline';
  const isTopUpDue = isUsedUp && hasAccounts;
  // Hooks must run in the same order on every render, so this stands before the early return and
  // takes its condition as an argument. As long as it gives undefined, the error stays up.
  const moneyLeft = useMoneyLeft(isTopUpDue);
  const topUp = isTopUpDue && offersRecovery && actions.onTopUp && (
    <div className="tools">
      <Button size="small" onClick={() => actions.onTopUp?.()}>
        {t('chat.balanceNotice.recharge')}
      </Button>
    </div>
  );
  // Less may not cover the very next message.
  if (moneyLeft !== undefined && (!offersRecovery || moneyLeft >= LOW_BALANCE_YUAN)) {
    // At the current error the amount must reach the threshold, and 12.5 is written as 12.50. At
    // an older one any known amount will do, even 0, as the note only says what happened then.
    return (
      <Banner>{offersRecovery ? t('errors.toppedUp', { amount: moneyLeft.toFixed(2) }) : t('errors.wasUsedUp')}</Banner>
    );
  }
  // Advice and reason are both worked out from this text, so replacing it here changes the two
  // together.
  const error = isUsedUp && !hasAccounts ? t('errors.balanceExhaustedThere') : (msg.error ?? '');
  const advice = adviceFor(error, offersRecovery && actions.modelGivenUp);
  const reason = failureInWords(error);
  return (
    <Banner tone="bad">
      {recovery ? (
        <ImageLimit recovery={recovery} actions={offersRecovery ? actions : undefined} />
      ) : (
        <>
          {advice && <p>{wordsOfAdvice(advice, actions.mode)}</p>}
          <p className={advice && 'soft'}>{reason}</p>
        </>
      )}
      {advice === 'turns.advice.key' && offersRecovery && actions.onCheckKey && (
        <div className="tools">
          <Button size="small" onClick={() => actions.onCheckKey?.()}>
            {t('providers.checkKey')}
          </Button>
        </div>
      )}
      {topUp}
      {errorAction?.kind === 'switch-to-custom' && actions.onSwitchToCustom && (
        <SwitchToCustom provider={errorAction.provider} onSwitch={actions.onSwitchToCustom} />
      )}
    </Banner>
  );
}

/**
 * Without `actions` both buttons disappear, while the explanation and the provider's own words
 * remain.
 */
function ImageLimit({ recovery, actions }: { recovery: ImageCountRecovery; actions: RowActions | undefined }) {
  const { t } = useI18n();
  const { limit, request_image_count: count } = recovery;
  const { onImageLimitCompact, onImageLimitNewChat } = actions ?? {};
  const [confirming, setConfirming] = useState(false);
  // Takes two presses: the first only changes the label to ask for confirmation, the second
  // compacts and resets it. `confirming` still holds the value from before the press here, despite
  // the setter above it.
  function compact() {
    setConfirming(!confirming);
    if (confirming) onImageLimitCompact?.();
  }
  return (
    <>
      <strong>{t('chat.imageLimit.title', { limit })}</strong>
      <p>{count === null ? t('chat.imageLimit.unknown') : t('chat.imageLimit.count', { count })}</p>
      <p className="soft">{t('chat.imageLimit.guidance', { limit })}</p>
      <div className="tools">
        {onImageLimitCompact && (
          <Button size="small" onClick={compact}>
            {t(confirming ? 'chat.imageLimit.confirmCompact' : 'chat.imageLimit.compact')}
          </Button>
        )}
        {onImageLimitNewChat && (
          <Button size="small" onClick={() => onImageLimitNewChat()}>
            {t('chat.imageLimit.newChat')}
          </Button>
        )}
      </div>
      <Folded title={t('chat.imageLimit.details')}>
        <pre>{recovery.provider_error}</pre>
      </Folded>
    </>
  );
}

/**
 * Goes from idle to busy, then to done or back to idle. Done is final while this stays mounted,
 * because the button is then disabled.
 */
function SwitchToCustom({ provider, onSwitch }: { provider: string; onSwitch(provider: string): Promise<boolean> }) {
  const { t } = useI18n();
  const [state, setState] = useState<'idle' | 'busy' | 'done'>('idle');
  async function switchOver() {
    setState('busy');
    // A rejected promise counts the same as an answer of false, so busy always ends once the
    // promise settles.
    const switched = await onSwitch(provider).catch(() => false); // The button stands again, for another try.
    setState(switched ? 'done' : 'idle');
  }
  return (
    <div className="tools">
      <Button kind="primary" size="small" busy={state === 'busy'} disabled={state === 'done'} onClick={switchOver}>
        {t(state === 'done' ? 'chat.unsupportedProvider.switched' : 'chat.unsupportedProvider.switchAction')}
      </Button>
    </div>
  );
}
