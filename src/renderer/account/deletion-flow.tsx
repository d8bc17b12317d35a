/*
 * Holds the two dialogs around deleting an account: the questions before it, and the notice for an
 * account that has to stay for now. Neither talks to the service; they report the user's choice
 * through callbacks, and the parent decides when they are mounted.
 */
import { useState } from 'react';
import { useI18n } from '../i18n/index.ts';
import { Banner, Button, ConfirmDialog, Dialog, Field, Input } from '../ui/index.ts';
import { yuanText } from './balance.ts';

/** Three questions before an account is deleted; open while it is mounted. */
export function DeletionFlow({ onCancel, onConfirm }: { onCancel(): void; onConfirm(): void }) {
  const { t } = useI18n();
  const text = <Key extends string>(key: Key) => t(`settings.account.${key}`);
  // Runs from 1 to 3 and is also part of the text keys, so another step needs its own title and
  // button texts.
  const [step, setStep] = useState(1);
  // Lives outside the keyed dialog, so the typed word survives going back a step and returning.
  const [typed, setTyped] = useState('');
  const last = step === 3;
  // The cancel button goes back one step and leaves the flow only from the first, whereas
  // dismissing the dialog leaves from any step. `onConfirm` is reached from the third step alone,
  // once the typed text equals the translated keyword exactly, including case and spaces.
  return (
    <ConfirmDialog
      key={step} // each step is a question of its own: it is read out, and a held key can't pass it
      open
      danger
      title={text(`deleteStep${step}Title`)}
      confirmLabel={text(last ? 'deleteConfirm' : `deleteStep${step}Continue`)}
      cancelLabel={text(step === 1 ? 'cancel' : 'deleteStepBack')}
      confirmDisabled={last && typed !== text('deleteStep3Keyword')}
      onConfirm={last ? onConfirm : () => setStep(step + 1)}
      onCancel={step === 1 ? onCancel : () => setStep(step - 1)}
      onDismiss={onCancel}
    >
      {step === 1 && (
        <>
          <Banner tone="warn">{text('deleteWarning')}</Banner>
          <p>{text('deleteGiftForfeit')}</p>
        </>
      )}
      {step === 2 && <p>{text('deleteStep2Body')}</p>}
      {last && (
        <Field label={text('deleteStep3Prompt')}>
          <Input
            spellCheck={false}
            placeholder={text('deleteStep3Placeholder')}
            value={typed}
            onChange={(event) => setTyped(event.target.value)}
          />
        </Field>
      )}
    </ConfirmDialog>
  );
}

/** Why the service keeps the account for now. */
export function RefundNotice({ yuan, onClose }: { yuan: number; onClose(): void }) {
  // Only an amount above zero is named; zero or less gets the other title and body.
  const { t } = useI18n();
  const text = <Key extends string>(key: Key) => t(`settings.account.refundIntercept${key}`);
  return (
    <Dialog
      open
      className="ask"
      title={text(yuan > 0 ? 'Title' : 'ZeroTitle')}
      onClose={onClose}
      footer={
        <Button kind="primary" onClick={onClose}>
          {text('Close')}
        </Button>
      }
    >
      {yuan > 0 && (
        <p>
          {text('AmountLabel')} <bdi className="money">{yuanText(yuan)}</bdi>
        </p>
      )}
      <p>{text(yuan > 0 ? 'Body' : 'ZeroBody')}</p>
    </Dialog>
  );
}
