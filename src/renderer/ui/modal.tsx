import { Dialog } from 'radix-ui';
import { createContext, type ReactNode, useContext, useEffect, useEffectEvent, useRef, useState } from 'react';
import { useI18n } from '../i18n/index.ts';
import { Button } from './button.tsx';
import { classes } from './classes.ts';
import { ErrorBoundary } from './error-boundary.tsx';
import { moveFocus, opener } from './focus.ts';
import { exchangeUnderPointer, pressBeganIn } from './presses.ts';

/** True while the main screen is covered by the sign-in gate: its dialogs close, and none opens. */
export const AppModalBlockedContext = createContext(false);

export const AppModalTitle = Dialog.Title;
export const AppModalDescription = Dialog.Description;

interface AppModalProps {
  open: boolean;
  /** The dialog asks to close: Escape, or a press beside it. The owner decides. */
  onOpenChange(open: boolean): void;
  children: ReactNode;
  /** For a button that says what it opens. */
  id?: string;
  className?: string;
  overlayClassName?: string;
  contentClassName?: string;
  labelledBy?: string;
  describedBy?: string;
  role?: 'dialog' | 'alertdialog';
  /** The closing animation has ended; until then the children stay as they are. */
  onExitComplete?(): void;
}

/** What only unfolds more may lie below a text that is to be read first. */
const CONTROL = ':is(input, select, textarea, button):not(:disabled, [hidden], .quiet[aria-expanded])';
/** The button in the header would close again what has just opened. A text to read takes the keys that scroll it. */
const FIRST_CONTROL = `:scope > :is(.body, footer) ${CONTROL}, :scope > :is(section, .body)[tabindex]`;

/** What takes the keys in a dialog that has just opened: never anything that lies below what can be read. */
function firstPlace(dialog: HTMLElement): HTMLElement {
  const first = dialog.querySelector<HTMLElement>(FIRST_CONTROL);
  const body = dialog.querySelector<HTMLElement>(':scope > .body');
  if (body && body.scrollHeight > body.clientHeight) {
    const end = body.getBoundingClientRect().bottom;
    if (!first || !body.contains(first) || first.getBoundingClientRect().bottom > end) {
      body.tabIndex = -1;
      return body;
    }
  }
  const page = dialog.querySelector<HTMLElement>('nav [aria-current]'); // the one that it was opened at
  return first ?? page ?? dialog.querySelector<HTMLElement>(CONTROL) ?? dialog;
}

/** In place of a dialog's content that failed to draw: it still has a name and a way out. */
function FailedContent({ again, onClose }: { again(): void; onClose(): void }) {
  const { t } = useI18n();
  return (
    <>
      <header>
        <Dialog.Title>{t('common.errorTitle')}</Dialog.Title>
      </header>
      <div className="body" role="alert">
        {t('common.errorMessage')}
      </div>
      <footer>
        <Button onClick={onClose}>{t('common.close')}</Button>
        <Button kind="primary" onClick={again}>
          {t('common.tryAgain')}
        </Button>
      </footer>
    </>
  );
}

const isIn = (selector: string, { target }: Event) => target instanceof Element && target.closest(selector) !== null;

/** A dialog over everything else of the window. Its children hold an `AppModalTitle`. */
export function AppModal(props: AppModalProps) {
  const { open, onOpenChange, children, labelledBy, describedBy, role = 'dialog', onExitComplete } = props;
  const blocked = useContext(AppModalBlockedContext);
  const [present, setPresent] = useState(open);
  const [wasOpen, setWasOpen] = useState(open);
  // Asked before the children are there: one of them may take the focus at once.
  const [openedBy, setOpenedBy] = useState(() => (open ? opener() : null));
  const scrim = useRef<HTMLDivElement>(null);
  if (open !== wasOpen) {
    setWasOpen(open);
    if (open) {
      setPresent(true);
      if (!present) setOpenedBy(opener()); // While it still fades out, the focus is inside.
    }
  }

  const leave = useEffectEvent(() => {
    setPresent(false);
    onExitComplete?.();
  });
  const askToClose = useEffectEvent(() => onOpenChange(false));
  useEffect(() => {
    if (blocked && open) askToClose();
  }, [blocked, open]);
  useEffect(() => {
    if (blocked && present) leave();
  }, [blocked, present]);

  useEffect(() => {
    if (!open) return;
    exchangeUnderPointer();
    return exchangeUnderPointer; // as it goes
  }, [open]);

  useEffect(() => {
    if (open || !present) return;
    let current = true;
    // Its own alone: what moves in the dialog may never end, as in a row out of sight, and the scrim would lie there as long.
    const fading = scrim.current?.getAnimations?.() ?? [];
    void Promise.allSettled(fading.map((animation) => animation.finished)).then(() => current && leave());
    return () => {
      current = false;
    };
  }, [open, present]);

  if (!present || blocked) return null;
  return (
    <Dialog.Root open={open} onOpenChange={onOpenChange}>
      <Dialog.Portal forceMount>
        <Dialog.Overlay ref={scrim} forceMount className={classes('scrim', props.overlayClassName)}>
          <Dialog.Content
            forceMount
            role={role}
            {...(props.id && { id: props.id })}
            className={classes('dialog', props.className, props.contentClassName)}
            {...(labelledBy && { 'aria-labelledby': labelledBy })}
            aria-describedby={describedBy}
            onEscapeKeyDown={(event) =>
              (event.isComposing || isIn('[data-takes-escape]', event)) && event.preventDefault()
            }
            onPointerDownOutside={(event) => pressBeganIn('.toasts') && event.preventDefault()}
            onInteractOutside={(event) => isIn('.toasts', event) && event.preventDefault()}
            onOpenAutoFocus={(event) => {
              event.preventDefault();
              moveFocus(firstPlace(event.currentTarget as HTMLElement));
            }}
            onCloseAutoFocus={(event) => {
              event.preventDefault();
              // What the dialog led to may have taken the focus already.
              if (document.activeElement === document.body) moveFocus(openedBy);
            }}
          >
            <ErrorBoundary fallback={(again) => <FailedContent again={again} onClose={() => onOpenChange(false)} />}>
              {children}
            </ErrorBoundary>
          </Dialog.Content>
        </Dialog.Overlay>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
