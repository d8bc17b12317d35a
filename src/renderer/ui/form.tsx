import {
  type ComponentProps,
  createContext,
  type FocusEvent,
  type InputEvent,
  type KeyboardEvent,
  type MouseEvent,
  type SyntheticEvent,
  useContext,
  useEffect,
  useRef,
  useState,
} from 'react';
import { Button, type ButtonProps } from './button.tsx';
import { classes } from './classes.ts';
import { countAsSaved, noteField, noteTyping } from './unsaved.ts';

const INVALID = '[aria-invalid="true"]';

/** What makes a `<form>` behave as `Form` says, for those whose buttons stand outside of it. */
export function useSubmission(submit: () => unknown) {
  const ref = useRef<HTMLFormElement>(null);
  const [busy, setBusy] = useState(false);
  const [ended, setEnded] = useState<{ withErrors?(): void }>();

  // After the drawing that shows the errors which the attempt has set.
  useEffect(() => {
    if (!ended) return;
    const invalid = ref.current?.querySelector<HTMLElement>(INVALID);
    const alert = ref.current?.querySelector('[role="alert"]');
    if (invalid || alert) ended.withErrors?.();
    if (invalid) invalid.focus();
    else alert?.scrollIntoView({ block: 'nearest' }); // far above the button
  }, [ended]);

  async function onSubmit(event: SyntheticEvent<HTMLFormElement>) {
    event.preventDefault();
    event.stopPropagation(); // React would pass it from a dialog to the form that opened it.
    if (busy) return;
    const withErrors = countAsSaved(event.currentTarget); // else signing in would ask about its own phone number
    setBusy(true);
    try {
      if ((await submit()) === false) withErrors();
    } finally {
      setBusy(false);
      setEnded({ withErrors });
    }
  }

  function onKeyDown(event: KeyboardEvent<HTMLFormElement>) {
    const sends = event.key === 'Enter' && (event.ctrlKey || event.metaKey) && !event.nativeEvent.isComposing;
    if (!sends || event.defaultPrevented) return;
    event.preventDefault();
    const button = [...event.currentTarget.elements].find((control) => control.matches('[type="submit"]'));
    if (!button?.matches(':disabled')) event.currentTarget.requestSubmit();
  }

  return {
    busy,
    showErrors: () => setEnded({}),
    form: {
      ref,
      noValidate: true,
      onSubmit,
      onKeyDown,
      onFocus: ({ target }: FocusEvent) => noteField(target),
      onInput: ({ target }: InputEvent<HTMLFormElement>) => noteTyping(target as Element),
    },
  };
}

const FormContext = createContext({ busy: false, showErrors: () => {} });

interface FormProps extends Omit<ComponentProps<'form'>, 'onSubmit' | 'ref'> {
  /**
   * Checks and saves, and sets the `error` of each `Field` that is wrong. False: it isn't saved, though no error stands in
   * the form. It isn't called again until it has ended.
   */
  onSubmit(): unknown;
}

/** Enter sends it (in a text of several lines Ctrl+Enter); afterwards the first error is in sight, or its field has the focus. */
export function Form({ onSubmit, className, children, ...rest }: FormProps) {
  const { busy, showErrors, form } = useSubmission(onSubmit);
  return (
    <form {...rest} {...form} className={classes('form', className)}>
      <FormContext value={{ busy, showErrors }}>{children}</FormContext>
      {/* Without a button of this type, Enter does nothing in a form of several fields */}
      <input type="submit" hidden />
    </form>
  );
}

/** The main button of a `Form`; it turns while the form is being sent. */
export function SubmitButton(props: ButtonProps) {
  return <Button kind="primary" busy={useContext(FormContext).busy} {...props} type="submit" />;
}

interface TryButtonProps extends Omit<ButtonProps, 'onClick'> {
  onTry(press: MouseEvent<HTMLButtonElement>): Promise<unknown>;
}

/** A button of a `Form` that tries what was typed without sending it. Afterwards the errors are in sight all the same. */
export function TryButton({ onTry, ...rest }: TryButtonProps) {
  const { showErrors } = useContext(FormContext);
  return <Button {...rest} onClick={(press) => void onTry(press).finally(showErrors)} />;
}
