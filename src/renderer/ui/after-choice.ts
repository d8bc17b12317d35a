import { createContext, useContext, useRef } from 'react';
import { isPress, moveFocus } from './focus.ts';

/** Leads whoever has chosen something back to the field that the menus in here belong to. */
export const AfterChoiceContext = createContext<(() => void) | undefined>(undefined);

/**
 * Where the focus goes from a menu that has closed: to its field after a choice, and for whoever came with the mouse.
 * Whoever came by keys and chose nothing goes on from its button. What a choice or a press has led to keeps the focus.
 */
export function useWayBack(onOpenChange?: (open: boolean) => void) {
  const button = useRef<HTMLButtonElement>(null);
  const toField = useContext(AfterChoiceContext);
  const cameByKeys = useRef(false);
  const leftBy = useRef<'choice' | 'escape' | 'press'>('choice');
  return {
    button,
    change(opens: boolean): void {
      if (opens) {
        cameByKeys.current = !isPress();
        leftBy.current = 'choice';
      }
      onOpenChange?.(opens);
    },
    /** For the menu's content. */
    events: {
      onEscapeKeyDown() {
        leftBy.current = 'escape';
      },
      onInteractOutside({ target }: Event) {
        leftBy.current = button.current?.contains(target as Node) ? 'escape' : 'press';
      },
      onCloseAutoFocus(event: Event) {
        event.preventDefault();
        const left = leftBy.current;
        const staysHere = cameByKeys.current && left === 'escape';
        // It may open by itself next time.
        cameByKeys.current = false;
        leftBy.current = 'choice';
        if (left === 'press') return;
        if (toField && !staysHere) toField();
        else if (document.activeElement === document.body) moveFocus(button.current);
      },
    },
  };
}
