import { RadioGroup, Tabs as Radix } from 'radix-ui';
import type { ReactNode } from 'react';
import { classes } from './classes.ts';
import { useFieldGroup } from './field.tsx';
import { moveFocus } from './focus.ts';

interface ChoiceProps<Value extends string> {
  value: Value;
  onChange(value: NoInfer<Value>): void;
  options: readonly { value: Value; label: ReactNode; className?: string; disabled?: boolean }[];
  /** Needed outside a `Field`. */
  label?: string;
  className?: string;
}

/** One of two to four short options. */
export function Choice<Value extends string>({ value, onChange, options, label, className }: ChoiceProps<Value>) {
  return (
    <RadioGroup.Root
      {...useFieldGroup()}
      aria-label={label}
      className={className ?? 'choice'}
      value={value}
      onValueChange={(next) => onChange(next as Value)}
    >
      {options.map((option) => (
        <RadioGroup.Item
          key={option.value}
          value={option.value}
          disabled={option.disabled}
          className={classes(option.className)}
        >
          {option.label}
        </RadioGroup.Item>
      ))}
    </RadioGroup.Root>
  );
}

export interface TabsProps<Value extends string> {
  value: Value;
  onChange(value: NoInfer<Value>): void;
  /** What the tabs are pages of, for screen readers. */
  label: string;
  tabs: readonly { value: Value; label: ReactNode; disabled?: boolean }[];
  /** The page of the chosen tab. */
  children: ReactNode;
  className?: string;
}

/** Pages of one place. */
export function Tabs<Value extends string>({ value, onChange, label, tabs, children, className }: TabsProps<Value>) {
  return (
    <Radix.Root
      value={value}
      onValueChange={(next) => onChange(next as Value)}
      className={classes('tabbed', className)}
    >
      <Radix.List
        className="tabs"
        aria-label={label}
        // The pressed tab has the focus already. The library would wait for that, and stop the next Tab key at the list.
        onMouseDown={(event) => event.preventDefault()}
      >
        {tabs.map((tab) => (
          <Radix.Trigger
            key={tab.value}
            value={tab.value}
            disabled={tab.disabled}
            // Focused by the library alone, a pressed tab would inherit the ring of what had the focus.
            onMouseDown={(event) => event.button === 0 && moveFocus(event.currentTarget)}
          >
            {tab.label}
          </Radix.Trigger>
        ))}
      </Radix.List>
      <Radix.Content value={value} tabIndex={-1}>
        {children}
      </Radix.Content>
    </Radix.Root>
  );
}
