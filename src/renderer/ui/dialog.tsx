import { type ReactNode, useId } from 'react';
import { Button, IconButton } from './button.tsx';
import { Icon } from './icon.tsx';
import { AppModal, AppModalDescription, AppModalTitle } from './modal.tsx';

interface DialogProps {
  open: boolean;
  onClose(): void;
  title: string;
  /** Name of the button in the corner; without it the dialog has none, and its footer must offer a way out. */
  closeLabel?: string;
  /** The body is a text to read: it takes the keys that scroll it. */
  isText?: boolean;
  children: ReactNode;
  /** Buttons, the main one last. */
  footer?: ReactNode;
  className?: string;
  onExitComplete?(): void;
}

/** A short task that needs the whole mind: title, body, actions. */
export function Dialog(props: DialogProps) {
  const { open, onClose, title, closeLabel, isText, children, footer, className, onExitComplete } = props;
  return (
    <AppModal open={open} onOpenChange={onClose} className={className} onExitComplete={onExitComplete}>
      <header>
        <AppModalTitle className="fill">{title}</AppModalTitle>
        {closeLabel && <IconButton icon="close" label={closeLabel} onClick={onClose} />}
      </header>
      <div className="body" tabIndex={isText ? 0 : undefined}>
        {children}
      </div>
      {footer && <footer>{footer}</footer>}
    </AppModal>
  );
}

interface ConfirmDialogProps {
  open: boolean;
  title: string;
  /** What happens can't be undone. */
  danger?: boolean;
  overlayClassName?: string;
  confirmLabel: string;
  cancelLabel: string;
  confirmDisabled?: boolean;
  /** It can't be confirmed yet; a text tells why. */
  held?: boolean | string;
  onConfirm(): void;
  onCancel(): void;
  /** Escape, or a press beside the dialog; otherwise these count as `onCancel`. */
  onDismiss?(): void;
  children: ReactNode;
}

/** A question that must be answered before anything happens. */
export function ConfirmDialog(props: ConfirmDialogProps) {
  const noteId = useId();
  if (!props.open) return null;
  const { held } = props;
  return (
    <AppModal
      open
      onOpenChange={props.onDismiss ?? props.onCancel}
      role="alertdialog"
      className="ask"
      overlayClassName={props.overlayClassName}
    >
      <header>
        {props.danger && <Icon name="alert" size={20} className="bad" />}
        <AppModalTitle>{props.title}</AppModalTitle>
      </header>
      <AppModalDescription asChild>
        <div className="body">{props.children}</div>
      </AppModalDescription>
      <footer>
        {typeof held === 'string' && (
          <span className="note soft fill" id={noteId}>
            {held}
          </span>
        )}
        <Button onClick={props.onCancel}>{props.cancelLabel}</Button>
        <Button
          kind={props.danger ? 'danger' : 'primary'}
          disabled={props.confirmDisabled}
          aria-disabled={Boolean(held) || undefined}
          aria-describedby={typeof held === 'string' ? noteId : undefined}
          onClick={() => held || props.onConfirm()}
        >
          {props.confirmLabel}
        </Button>
      </footer>
    </AppModal>
  );
}
