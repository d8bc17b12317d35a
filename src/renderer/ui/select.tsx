import type { ComponentProps } from 'react';
import { classes } from './classes.ts';
import { useFieldControl } from './field.tsx';
import { Icon } from './icon.tsx';

// The browser closes an open list itself, unless a dialog around it hears the key first and takes it.
addEventListener(
  'keydown',
  (event) => {
    if (event.key === 'Escape' && event.target instanceof HTMLOptionElement) event.stopPropagation();
  },
  true,
);

interface SelectProps extends Omit<ComponentProps<'select'>, 'onChange'> {
  onChange(value: string): void;
}

/** One of many, written as `<option>` and `<optgroup>`. The browser gives it keys and roles; we draw its list. */
export function Select({ className, onChange, children, ...rest }: SelectProps) {
  return (
    <span className={classes('select', className)}>
      <select {...useFieldControl()} {...rest} className="input" onChange={(event) => onChange(event.target.value)}>
        {children}
      </select>
      <Icon name="down" />
    </span>
  );
}
