import { useEffect, useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { useSettingsModal } from '../../settings/index.ts';
import { useStore } from '../../store.ts';
import { Banner, Button, IconButton } from '../../ui/index.ts';
import { balanceState, createBalanceWatch } from './balance.ts';

/** Tells those who pay by the managed relay that their balance is low, used up, or can't be read. */
export function BalanceNotice() {
  const { t } = useI18n();
  const { openSettings } = useSettingsModal();
  const [watch] = useState(createBalanceWatch);
  useEffect(() => watch.start(), [watch]);
  const balance = useStore(watch);
  const state = balanceState(balance);
  if (!balance.eligible || state === 'loading' || state === 'ok' || (balance.dismissed && state !== 'empty'))
    return null;

  async function openRecharge() {
    if (await watch.isStillEligible()) openSettings('account', { accountView: 'recharge' });
  }

  return (
    <Banner
      tone={state === 'unavailable' ? 'info' : 'warn'}
      className="above-composer"
      actions={
        <>
          <Button size="small" onClick={state === 'unavailable' ? watch.refresh : openRecharge}>
            {t(state === 'unavailable' ? 'chat.balanceNotice.retry' : 'chat.balanceNotice.recharge')}
          </Button>
          {state !== 'empty' && <IconButton icon="close" label={t('turns.dismissBalance')} onClick={watch.dismiss} />}
        </>
      }
    >
      {t(`chat.balanceNotice.${state}`, { amount: typeof balance.yuan === 'number' ? balance.yuan.toFixed(2) : '' })}
      {state !== 'unavailable' && <p className="note soft">{t('chat.balanceNotice.enterprise')}</p>}
    </Banner>
  );
}
