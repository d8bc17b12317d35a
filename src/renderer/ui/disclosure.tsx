import { Collapsible } from 'radix-ui';
import type { ReactNode } from 'react';
import { classes } from './classes.ts';
import { Icon } from './icon.tsx';

interface DisclosureProps {
  summary: ReactNode;
  /** Stands at the end of the summary's line, and is no part of its button. */
  actions?: ReactNode;
  /** Without `open` it remembers for itself. */
  open?: boolean;
  defaultOpen?: boolean;
  onOpenChange?(open: boolean): void;
  className?: string;
  children: ReactNode;
}

/** Details that open in place; closed, they aren't drawn at all. Also as a row of a `.list`. */
export function Disclosure({ summary, actions, className, children, ...state }: DisclosureProps) {
  return (
    <Collapsible.Root {...state} className={classes('disclosure', className)}>
      <div className="row">
        <Collapsible.Trigger className="hit fill">
          <Icon name="next" className="turn" />
          <span className="fill">{summary}</span>
        </Collapsible.Trigger>
        {actions && <span className="ends">{actions}</span>}
      </div>
      <Collapsible.Content className="stack">{children}</Collapsible.Content>
    </Collapsible.Root>
  );
}
