import { DropdownMenu } from 'radix-ui';
import { type ReactElement, type ReactNode, type RefObject, useRef } from 'react';
import { classes } from './classes.ts';
import { moveFocus } from './focus.ts';
import { Icon, type IconName } from './icon.tsx';

export interface MenuProps {
  /** The button that opens the menu. */
  trigger?: ReactElement;
  /** Where a menu without a button opens, in pixels of the window, and who gets the focus back. */
  at?: { x: number; y: number; returnFocus?: HTMLElement | null };
  open?: boolean;
  onOpenChange?(open: boolean): void;
  /** Name for screen readers where the button's doesn't fit. */
  label?: string;
  side?: 'top' | 'bottom';
  align?: 'start' | 'end';
  className?: string;
  contentRef?: RefObject<HTMLDivElement | null>;
  children: ReactNode;
}

export function Menu({ trigger, at, open, onOpenChange, label, side, align = 'start', ...rest }: MenuProps) {
  const button = useRef<HTMLButtonElement>(null);
  const leftByPress = useRef(false);
  return (
    <DropdownMenu.Root open={open} onOpenChange={onOpenChange} modal={false}>
      <DropdownMenu.Trigger ref={button} asChild>
        {trigger ?? <span className="menu-point" style={{ left: at?.x, top: at?.y }} />}
      </DropdownMenu.Trigger>
      <DropdownMenu.Portal>
        <DropdownMenu.Content
          ref={rest.contentRef}
          className={classes('menu', rest.className)}
          side={side}
          align={align}
          sideOffset={at ? 0 : 4}
          collisionPadding={8}
          loop
          {...(label && { 'aria-label': label, 'aria-labelledby': undefined })}
          onInteractOutside={() => {
            leftByPress.current = true;
          }}
          onCloseAutoFocus={(event) => {
            event.preventDefault();
            // What was pressed beside the menu keeps the focus.
            if (at?.returnFocus || !leftByPress.current) moveFocus(at?.returnFocus ?? button.current);
            leftByPress.current = false;
          }}
        >
          {rest.children}
        </DropdownMenu.Content>
      </DropdownMenu.Portal>
    </DropdownMenu.Root>
  );
}

export interface MenuItemProps {
  icon?: IconName;
  /** A short second text at the end: a state, a key. */
  note?: ReactNode;
  danger?: boolean;
  disabled?: boolean;
  title?: string;
  className?: string;
  /** The menu closes, unless the event's default is prevented. */
  onSelect?(event: Event): void;
  children: ReactNode;
}

export function MenuItem({ icon, note, danger, className, children, ...rest }: MenuItemProps) {
  return (
    <DropdownMenu.Item className={classes('row', danger && 'danger', className)} {...rest}>
      {icon && <Icon name={icon} />}
      {typeof children === 'string' ? <span className="fill">{children}</span> : children}
      {note && <span className="note faint">{note}</span>}
    </DropdownMenu.Item>
  );
}

export interface MenuChoiceProps {
  value: string | undefined;
  onChange(value: string): void;
  options: readonly { value: string; label: string; note?: ReactNode; disabled?: boolean }[];
}

/** One of several: the chosen one has a tick. */
export function MenuChoice({ value, onChange, options }: MenuChoiceProps) {
  return (
    <DropdownMenu.RadioGroup value={value} onValueChange={onChange}>
      {options.map((option) => (
        <DropdownMenu.RadioItem key={option.value} value={option.value} disabled={option.disabled} className="row">
          <span className="fill">{option.label}</span>
          {option.note && <span className="note faint">{option.note}</span>}
          <DropdownMenu.ItemIndicator asChild>
            <Icon name="check" />
          </DropdownMenu.ItemIndicator>
        </DropdownMenu.RadioItem>
      ))}
    </DropdownMenu.RadioGroup>
  );
}

export function MenuCheck({
  checked,
  onChange,
  children,
}: {
  checked: boolean;
  onChange(checked: boolean): void;
  children: ReactNode;
}) {
  return (
    <DropdownMenu.CheckboxItem checked={checked} onCheckedChange={onChange} className="row">
      <span className="fill">{children}</span>
      <DropdownMenu.ItemIndicator asChild>
        <Icon name="check" />
      </DropdownMenu.ItemIndicator>
    </DropdownMenu.CheckboxItem>
  );
}

/** A second menu that opens beside its row. */
export function SubMenu({ icon, label, children }: { icon?: IconName; label: string; children: ReactNode }) {
  return (
    <DropdownMenu.Sub>
      <DropdownMenu.SubTrigger className="row">
        {icon && <Icon name={icon} />}
        <span className="fill">{label}</span>
        <Icon name="next" className="mirror" />
      </DropdownMenu.SubTrigger>
      <DropdownMenu.Portal>
        <DropdownMenu.SubContent className="menu" sideOffset={4} collisionPadding={8} loop>
          {children}
        </DropdownMenu.SubContent>
      </DropdownMenu.Portal>
    </DropdownMenu.Sub>
  );
}

export function MenuLabel({ children }: { children: ReactNode }) {
  return <DropdownMenu.Label className="label">{children}</DropdownMenu.Label>;
}

export function MenuDivider() {
  return <DropdownMenu.Separator className="divider" />;
}
