import { type ComponentProps, type ReactNode, useState } from 'react';
import { useI18n } from '../i18n/index.ts';
import { IconButton } from './button.tsx';
import { classes } from './classes.ts';
import { useTextControl } from './field.tsx';
import { Icon, type IconName } from './icon.tsx';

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

/** A key or password: dots until the user asks to see it. */
export function SecretInput({ className, end, ...rest }: Omit<InputGroupProps, 'type'>) {
  const { t } = useI18n();
  const [shown, setShown] = useState(false);
  return (
    <InputGroup
      autoComplete="off"
      spellCheck={false}
      {...rest}
      type={shown ? 'text' : 'password'}
      className={classes('code', className)}
      end={
        <>
          <IconButton
            icon={shown ? 'hidden' : 'eye'}
            label={t(shown ? 'common.hide' : 'common.show')}
            disabled={rest.disabled}
            onClick={() => setShown(!shown)}
          />
          {end}
        </>
      }
    />
  );
}
