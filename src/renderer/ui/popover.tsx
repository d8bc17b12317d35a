import { Popover as Radix } from 'radix-ui';
import { type ReactElement, type ReactNode, useRef } from 'react';
import { useWayBack } from './after-choice.ts';
import { classes } from './classes.ts';

interface PopoverProps {
  trigger: ReactElement;
  /** Name for screen readers. */
  label: string;
  open?: boolean;
  onOpenChange?(open: boolean): void;
  side?: 'top' | 'bottom';
  align?: 'start' | 'center' | 'end';
  className?: string;
  children: ReactNode;
}

/** A small surface beside its button, for more than a list of commands: a search, a form, an explanation. */
export function Popover({
  trigger,
  label,
  open,
  onOpenChange,
  side,
  align = 'start',
  className,
  children,
}: PopoverProps) {
  const button = useRef<HTMLButtonElement>(null);
  /** Otherwise its owner closes it, after a choice. */
  const isLeft = useRef(false);
  const goBack = useWayBack(button);
  function change(opens: boolean) {
    isLeft.current = !opens;
    onOpenChange?.(opens);
  }
  return (
    <Radix.Root open={open} onOpenChange={change}>
      <Radix.Trigger ref={button} asChild>
        {trigger}
      </Radix.Trigger>
      <Radix.Portal>
        <Radix.Content
          className={classes('menu', className)}
          aria-label={label}
          side={side}
          align={align}
          sideOffset={6}
          collisionPadding={8}
          onCloseAutoFocus={(event) => {
            if (!isLeft.current) {
              event.preventDefault();
              goBack(true);
            }
            isLeft.current = false;
          }}
        >
          {children}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}
