import { type ComponentProps, type ReactNode, useEffect, useRef, useState } from 'react';
import { useI18n } from '../i18n/index.ts';
import { withoutUnseen } from '../plain-signs.ts';
import { IconButton } from './button.tsx';
import { classes } from './classes.ts';
import { useTextControl } from './field.tsx';
import { Icon, type IconName } from './icon.tsx';
import { pastes } from './pastes.ts';

export interface InputGroupProps extends ComponentProps<'input'> {
  icon?: IconName;
  /** Stands inside the edge, before the text: a fixed prefix. */
  start?: ReactNode;
  /** Stands inside the edge, after the text: a button, a unit. */
  end?: ReactNode;
}

/** A text field with something inside its edge. `className` goes to the text, all else as for an `Input`. */
export function InputGroup({ icon, start, end, ...rest }: InputGroupProps) {
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the edge only hands the pointer on to the text.
    <span
      className="input group"
      onMouseDown={(event) => {
        if ((event.target as Element).closest('input, button')) return;
        event.preventDefault();
        event.currentTarget.querySelector('input')?.focus();
      }}
    >
      {icon && <Icon name={icon} />}
      {start}
      <input {...useTextControl()} {...rest} />
      {end}
    </span>
  );
}

interface SearchInputProps extends Omit<InputGroupProps, 'value' | 'onChange'> {
  value: string;
  onChange(value: string): void;
  /** Its name and placeholder; needed outside a `Field`. */
  label?: string;
}

/** Escape and a button empty it; only the next Escape closes the dialog around it. */
export function SearchInput({ value, onChange, label, onKeyDown, ...rest }: SearchInputProps) {
  const { t } = useI18n();
  return (
    <InputGroup
      type="search"
      icon="search"
      aria-label={label}
      placeholder={label}
      spellCheck={false}
      data-takes-escape={value ? '' : undefined}
      end={
        value && (
          <IconButton
            icon="close"
            label={t('common.clearSearch')}
            tabIndex={-1}
            onClick={(event) => {
              event.currentTarget.parentElement?.querySelector('input')?.focus();
              onChange('');
            }}
          />
        )
      }
      {...rest}
      value={value}
      onChange={(event) => onChange(event.target.value)}
      onKeyDown={(event) => {
        if (event.key === 'Escape' && value && !event.nativeEvent.isComposing) {
          event.preventDefault();
          onChange('');
        } else onKeyDown?.(event);
      }}
    />
  );
}

type SecretInputProps = Omit<InputGroupProps, 'type' | 'ref' | 'onFocus' | 'onInput' | 'onMouseDown' | 'onPaste'>;

/**
 * A key or password: dots until the user asks to see it. Nobody can edit dots by eye, so whatever brings the focus here
 * selects them all: a pasted key takes the place of the old one instead of standing behind it.
 */
export function SecretInput({ className, end, ...rest }: SecretInputProps) {
  const { t } = useI18n();
  const [shown, setShown] = useState(false);
  const field = useRef<HTMLInputElement>(null);
  /** Until the field is left. What is half typed isn't selected when the user comes back from another window. */
  const typed = useRef(false);
  const selects = () => !shown && !typed.current;

  // A stored key may be read only after the field has the focus.
  // biome-ignore lint/correctness/useExhaustiveDependencies: it runs when another value arrives.
  useEffect(() => {
    if (selects() && document.activeElement === field.current) field.current?.select();
  }, [rest.value]);

  return (
    <InputGroup
      spellCheck={false}
      {...rest}
      ref={field}
      type={shown ? 'text' : 'password'}
      className={classes('code', className)}
      onMouseDown={(event) => {
        if (!selects()) return;
        event.preventDefault(); // it would set the cursor among the dots
        event.currentTarget.focus();
        event.currentTarget.select();
      }}
      onFocus={(event) => selects() && event.currentTarget.select()}
      onInput={() => {
        typed.current = true;
      }}
      onPaste={pastes(withoutUnseen)}
      onKeyDown={(event) => {
        if (event.key === 'Enter' && !event.nativeEvent.isComposing && !shown) {
          typed.current = false;
          event.currentTarget.select(); // if it is refused, the next one takes its place
        }
        rest.onKeyDown?.(event);
      }}
      onBlur={(event) => {
        if (document.activeElement !== event.currentTarget) typed.current = false;
        rest.onBlur?.(event);
      }}
      end={
        <>
          <IconButton
            icon={shown ? 'hidden' : 'eye'}
            label={t(shown ? 'common.hide' : 'common.show')}
            disabled={rest.disabled}
            onMouseDown={(event) => event.preventDefault()} // whoever looks at half a key goes on typing
            onClick={() => setShown(!shown)}
          />
          {end}
        </>
      }
    />
  );
}
