import { DropdownMenu, Portal, Slot } from 'radix-ui';
import { type KeyboardEvent, type MouseEvent, type ReactElement, type ReactNode, useRef, useState } from 'react';
import { isPress, menuOpeners, moveFocus } from './focus.ts';

export interface MenuPlace {
  x: number;
  y: number;
  /** Which edge of the menu stands at `x`; its start unless said. */
  align?: 'start' | 'end';
  /** Gets the focus back. */
  opener: HTMLElement;
}

/** Where a menu belongs that was asked for: at the pointer, or for a key under what has the focus. */
export function menuPlace(event: MouseEvent<HTMLElement> | KeyboardEvent<HTMLElement>): MenuPlace {
  const opener = (event.target as Element).closest<HTMLElement>('button, a, [tabindex]') ?? event.currentTarget;
  if ('clientX' in event) return { x: event.clientX, y: event.clientY, opener };
  const box = opener.getBoundingClientRect();
  return { x: opener.matches(':dir(rtl)') ? box.right : box.left, y: box.bottom, opener };
}

interface MenuAtProps {
  place: MenuPlace;
  /** What it is the menu of, for screen readers. */
  label: string;
  onClose(): void;
  children: ReactNode;
}

/** An open menu at a point. One of them can serve all rows of a long list. */
export function MenuAt({ place, label, onClose, children }: MenuAtProps) {
  const leftByPress = useRef(false);
  /** Whoever came by key goes on by key, from the first item on. */
  const byKey = useRef(!isPress());
  return (
    <DropdownMenu.Root open onOpenChange={onClose} modal={false}>
      <Portal.Root asChild>
        <DropdownMenu.Trigger asChild>
          <span aria-hidden="true" style={{ position: 'fixed', left: place.x, top: place.y }} />
        </DropdownMenu.Trigger>
      </Portal.Root>
      <DropdownMenu.Portal>
        <DropdownMenu.Content
          ref={(menu) => void (menu && menuOpeners.set(menu, place.opener))}
          className="menu"
          aria-label={label}
          aria-labelledby={undefined}
          align={place.align ?? 'start'}
          sideOffset={2}
          collisionPadding={8}
          loop
          onFocus={(event) => {
            if (!byKey.current || event.target !== event.currentTarget) return;
            byKey.current = false;
            event.preventDefault();
            moveFocus(event.currentTarget.querySelector<HTMLElement>('[role^="menuitem"]:not([data-disabled])'));
          }}
          onContextMenu={(event) => event.preventDefault()}
          onInteractOutside={() => {
            leftByPress.current = true;
          }}
          onCloseAutoFocus={(event) => {
            event.preventDefault();
            // What was pressed beside the menu, or opened by it, keeps the focus.
            if (!leftByPress.current && document.activeElement === document.body) moveFocus(place.opener);
          }}
        >
          {children}
        </DropdownMenu.Content>
      </DropdownMenu.Portal>
    </DropdownMenu.Root>
  );
}

interface ContextMenuProps {
  label: string;
  /** `MenuItem`s and their kin. */
  items: ReactNode;
  /** One element that takes event handlers; it, or something in it, can have the focus. */
  children: ReactElement;
}

/** Gives its child a menu: by the second mouse button, the menu key and Shift+F10. */
export function ContextMenu({ label, items, children }: ContextMenuProps) {
  const [place, setPlace] = useState<MenuPlace>();
  function open(event: MouseEvent<HTMLElement> | KeyboardEvent<HTMLElement>) {
    if (event.defaultPrevented) return; // A menu further in has taken it.
    event.preventDefault();
    setPlace(menuPlace(event));
  }
  return (
    <>
      <Slot.Root
        onContextMenu={open}
        onKeyDown={(event) => (event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey)) && open(event)}
      >
        {children}
      </Slot.Root>
      {place && (
        <MenuAt key={`${place.x} ${place.y}`} place={place} label={label} onClose={() => setPlace(undefined)}>
          {items}
        </MenuAt>
      )}
    </>
  );
}
