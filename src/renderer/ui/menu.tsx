/*
 * Draws menus that open from a button, on top of Radix, which supplies the roles, the arrow keys
 * and the closing after a choice. The outer menu passes its opening and closing through
 * `useWayBack`, whose ref sits on the trigger and whose handlers sit on the content. Rows, labels,
 * dividers and nested menus are Radix parts too and find their menu through its context, so they
 * work only inside one.
 */
import { DropdownMenu } from 'radix-ui';
import type { ReactElement, ReactNode } from 'react';
import { useWayBack } from './after-choice.ts';
import { classes } from './classes.ts';
import { Icon, type IconName } from './icon.tsx';

interface MenuProps {
  /** The button that opens the menu. */
  trigger: ReactElement;
  /**
   * Left out, Radix keeps the state itself. Once given, the menu opens and closes only as the
   * owner passes a new value, so `onOpenChange` has to store it.
   */
  open?: boolean;
  onOpenChange?(open: boolean): void;
  side?: 'top' | 'bottom';
  className?: string;
  children: ReactNode;
}

export function Menu({ trigger, open, onOpenChange, side, className, children }: MenuProps) {
  const { button, change, events } = useWayBack(onOpenChange);
  // Not modal, so the page behind still takes the pointer and scrolls while the menu is open.
  // `events` is spread last and would win over a prop of the same name set before it.
  return (
    <DropdownMenu.Root open={open} onOpenChange={change} modal={false}>
      <DropdownMenu.Trigger ref={button} asChild>
        {trigger}
      </DropdownMenu.Trigger>
      <DropdownMenu.Portal>
        <DropdownMenu.Content
          className={classes('menu', className)}
          side={side}
          align="start"
          sideOffset={4}
          collisionPadding={8}
          loop
          {...events}
        >
          {children}
        </DropdownMenu.Content>
      </DropdownMenu.Portal>
    </DropdownMenu.Root>
  );
}

interface MenuItemProps {
  icon?: IconName;
  /** A short second text at the end: a state, a key. */
  note?: ReactNode;
  /**
   * Changes the look alone; asking for confirmation is up to `onSelect`.
   */
  danger?: boolean;
  disabled?: boolean;
  title?: string;
  /** It leads to what is in front already. */
  current?: boolean;
  className?: string;
  /** The menu closes, unless the event's default is prevented. */
  onSelect?(event: Event): void;
  children: ReactNode;
}

export function MenuItem({ icon, note, danger, current, className, children, ...rest }: MenuItemProps) {
  // Plain text is wrapped so that it has the `fill` class; other children go in as they are and
  // bring their own layout. `disabled`, `title` and `onSelect` reach Radix through `rest`, and
  // Radix calls no `onSelect` for a disabled row.
  return (
    <DropdownMenu.Item
      className={classes('row', danger && 'danger', className)}
      aria-current={current ? 'page' : undefined}
      {...rest}
    >
      {icon && <Icon name={icon} />}
      {typeof children === 'string' ? <span className="fill">{children}</span> : children}
      {note && <span className="note faint">{note}</span>}
    </DropdownMenu.Item>
  );
}

/** A second menu that opens beside its row. */
export function SubMenu({ icon, label, children }: { icon?: IconName; label: string; children: ReactNode }) {
  // Radix alone holds whether this one is open. Its content has a portal of its own, so it isn't
  // drawn inside the box of the outer menu.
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
