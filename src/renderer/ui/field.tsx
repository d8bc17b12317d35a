import { type ComponentProps, createContext, type ReactNode, useContext, useId } from 'react';
import { classes } from './classes.ts';
import { Icon } from './icon.tsx';

interface FieldParts {
  id: string;
  labelId: string;
  describedBy?: string;
  invalid?: true;
}

const FieldContext = createContext<FieldParts | null>(null);

interface FieldProps {
  label: ReactNode;
  help?: ReactNode;
  error?: ReactNode;
  /** Puts the control at the end of the line: settings. */
  across?: boolean;
  /** The control is a group of several, like `Choice`. */
  group?: boolean;
  children: ReactNode;
}

/** A control with its label and one line of help or error. The controls of this folder find these by themselves. */
export function Field({ label, help, error, across, group, children }: FieldProps) {
  const id = useId();
  const labelId = `${id}label`;
  const noteId = `${id}note`;
  const parts: FieldParts = {
    id,
    labelId,
    describedBy: help || error ? noteId : undefined,
    invalid: error ? true : undefined,
  };
  return (
    <div className={classes('field', across && 'across')}>
      {group ? (
        <span className="label" id={labelId}>
          {label}
        </span>
      ) : (
        <label id={labelId} htmlFor={id}>
          {label}
        </label>
      )}
      <FieldContext value={parts}>{children}</FieldContext>
      {error ? (
        <span className="error" id={noteId} role="alert">
          <Icon name="failed" size={14} />
          <span>{error}</span>
        </span>
      ) : (
        help && (
          <span className="help" id={noteId}>
            {help}
          </span>
        )
      )}
    </div>
  );
}

/** Ties a group of controls to the field around it. */
export function useFieldGroup() {
  const field = useContext(FieldContext);
  return field ? { 'aria-labelledby': field.labelId, 'aria-describedby': field.describedBy } : {};
}

/** Ties one control to the field around it. */
export function useFieldControl() {
  const field = useContext(FieldContext);
  return field ? { id: field.id, 'aria-describedby': field.describedBy, 'aria-invalid': field.invalid } : {};
}

/** The dialog around is being sent, and closes with that: what is typed meanwhile would be lost. */
export const SendingContext = createContext(false);

/** The same for a control that is typed in. The browser would store what stands there, be it a password. */
export function useTextControl() {
  return { ...useFieldControl(), autoComplete: 'off', readOnly: useContext(SendingContext) };
}

export function Input({ className, ...rest }: ComponentProps<'input'>) {
  return <input {...useTextControl()} {...rest} className={classes('input', className)} />;
}

export function TextArea({ className, ...rest }: ComponentProps<'textarea'>) {
  return <textarea {...useTextControl()} {...rest} className={classes('input', className)} />;
}

interface SwitchProps extends Omit<ComponentProps<'input'>, 'onChange' | 'type'> {
  checked: boolean;
  onChange(checked: boolean): void;
}

/** On or off, at once. */
export function Switch({ className, onChange, ...rest }: SwitchProps) {
  return (
    <input
      {...useFieldControl()}
      {...rest}
      type="checkbox"
      role="switch"
      aria-checked={rest.checked}
      className={classes('switch', className)}
      onChange={(event) => onChange(event.target.checked)}
    />
  );
}

/** On or off, once the form is sent. */
export function Check({ className, onChange, ...rest }: SwitchProps) {
  return (
    <input
      {...useFieldControl()}
      {...rest}
      type="checkbox"
      className={classes('check', className)}
      onChange={(event) => onChange(event.target.checked)}
    />
  );
}
