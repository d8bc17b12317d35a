import { type ReactNode, useContext, useId } from 'react';
import { useI18n } from '../i18n/index.ts';
import { Button, IconButton } from './button.tsx';
import { Banner } from './feedback.tsx';
import { SendingContext } from './field.tsx';
import { useSubmission } from './form.tsx';
import { AppModal, AppModalBlockedContext, AppModalTitle } from './modal.tsx';
import { useUnsavedForm } from './unsaved.ts';
import { useConfirm } from './use-confirm.tsx';

interface FormDialogProps {
  open: boolean;
  onClose(): void;
  title: string;
  /** As a `Form`'s. Closing the dialog after a success is its job. */
  onSubmit(): unknown;
  submitLabel: string;
  submitDisabled?: boolean;
  /** Something was written that closing would lose: all but the button “Cancel” asks first, also the end of Quorvel. */
  unsaved?: boolean;
  danger?: boolean;
  /** A failure that belongs to no single field. */
  error?: ReactNode;
  /** Further buttons, at the start of the footer. */
  actions?: ReactNode;
  className?: string;
  onExitComplete?(): void;
  children: ReactNode;
}

/** A dialog that is a `Form`. It stays as it is while it is being sent, so that a failure finds what was typed. */
export function FormDialog(props: FormDialogProps) {
  const { t } = useI18n();
  const id = useId();
  const { busy, form } = useSubmission(props.onSubmit);
  const [confirm, question] = useConfirm();
  const blocked = useContext(AppModalBlockedContext);
  useUnsavedForm(props.open && props.unsaved === true);
  const close = () => {
    if (!busy) props.onClose();
  };
  async function dismiss() {
    const asked = {
      title: t('common.discard.title'),
      text: t('common.discard.text'),
      confirmLabel: t('common.discard.confirm'),
      cancelLabel: t('common.discard.keep'),
    };
    if (busy || !props.unsaved || blocked || (await confirm(asked))) close();
  }
  return (
    <AppModal
      open={props.open}
      onOpenChange={dismiss}
      className={props.className}
      onExitComplete={props.onExitComplete}
    >
      <header>
        <AppModalTitle className="fill">{props.title}</AppModalTitle>
        <IconButton icon="close" label={t('common.close')} disabled={busy} onClick={dismiss} />
      </header>
      <form {...form} id={id} className="body">
        {props.error && <Banner tone="bad">{props.error}</Banner>}
        <SendingContext value={busy}>{props.children}</SendingContext>
        <input type="submit" hidden disabled={props.submitDisabled} />
      </form>
      <footer>
        {props.actions && <div className="ends fill">{props.actions}</div>}
        <Button disabled={busy} onClick={close}>
          {t('common.cancel')}
        </Button>
        <Button
          type="submit"
          form={id}
          kind={props.danger ? 'danger' : 'primary'}
          busy={busy}
          disabled={props.submitDisabled}
        >
          {props.submitLabel}
        </Button>
      </footer>
      {question}
    </AppModal>
  );
}
