import { useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { Button, Form, Input, SubmitButton, usePlainDigits } from '../../ui/index.ts';

const PRESET_FEN = [2000, 5000, 10000, 30000, 100000];

/** The amount that was typed, in whole yuan; NaN for any other. Each point and comma counts, or "20.50" would ask for ¥2050. */
export function wholeYuan(typed: string): number {
  const yuan = Number(typed.replace(/,(?=\d{3}(,|\.|$))/g, ''));
  return Number.isInteger(yuan) && yuan > 0 ? yuan : Number.NaN;
}

/** As it may stand in the field. A Chinese keyboard has a point of its own. */
const amountIn = (text: string) => text.replaceAll('。', '.').replace(/[^\d.,]/g, '');

/** Choosing an amount is what starts the order. */
export function Amounts({ agreed, onStart }: { agreed: boolean; onStart(amountFen: number): void }) {
  const { t } = useI18n();
  const [typed, setTyped] = useState<string>();
  const field = usePlainDigits(typed ?? '', (text) => setTyped(amountIn(text)));
  const yuan = wholeYuan(typed ?? '');
  const canStart = agreed && yuan > 0;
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
        <Form data-no-loss onSubmit={() => canStart && onStart(yuan * 100)}>
          <div className="money-line">
            <Input
              autoFocus
              inputMode="decimal"
              aria-label={t('settings.account.rechargeCustomPlaceholder')}
              placeholder={t('settings.account.rechargeCustomPlaceholder')}
              {...field}
            />
            <SubmitButton disabled={!canStart}>{t('settings.account.rechargeBtn')}</SubmitButton>
            <span role="status" className="note soft">
              {typed && Number.isNaN(yuan) && t('settings.account.rechargeWholeYuan')}
            </span>
          </div>
        </Form>
      )}
    </>
  );
}
