import { useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { Button, Form, Input, SubmitButton } from '../../ui/index.ts';

const PRESET_FEN = [2000, 5000, 10000, 30000, 100000];

/** Choosing an amount is what starts the order. */
export function Amounts({ agreed, onStart }: { agreed: boolean; onStart(amountFen: number): void }) {
  const { t } = useI18n();
  const [typed, setTyped] = useState<string>();
  const canStart = agreed && Number(typed) > 0;
  return (
    <>
      <fieldset className="amounts">
        <legend>{t('settings.account.rechargeAmountLabel')}</legend>
        {PRESET_FEN.map((fen) => (
          <Button key={fen} disabled={!agreed} onClick={() => onStart(fen)}>
            <bdi>¥{fen / 100}</bdi>
          </Button>
        ))}
        <Button aria-expanded={typed !== undefined} onClick={() => setTyped(typed ?? '')}>
          {t('settings.account.rechargeCustom')}
        </Button>
      </fieldset>
      {typed !== undefined && (
        <Form onSubmit={() => canStart && onStart(Number(typed) * 100)}>
          <div className="money-line">
            <Input
              autoFocus
              inputMode="numeric"
              aria-label={t('settings.account.rechargeCustomPlaceholder')}
              placeholder={t('settings.account.rechargeCustomPlaceholder')}
              value={typed}
              onChange={(event) => setTyped(event.target.value.replace(/\D/g, ''))}
            />
            <SubmitButton disabled={!canStart}>{t('settings.account.rechargeBtn')}</SubmitButton>
          </div>
        </Form>
      )}
    </>
  );
}
