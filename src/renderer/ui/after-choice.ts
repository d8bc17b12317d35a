import { createContext, type RefObject, useContext } from 'react';
import { moveFocus } from './focus.ts';

/** Leads whoever has chosen something back to the field that the menus in here belong to. */
export const AfterChoiceContext = createContext<(() => void) | undefined>(undefined);

/** Where the focus goes from a menu that has closed. What a choice has led to keeps it. */
export function useWayBack(button: RefObject<HTMLElement | null>): (hasChosen: boolean) => void {
  const toField = useContext(AfterChoiceContext);
  return (hasChosen) => {
    if (hasChosen && toField) toField();
    else if (document.activeElement === document.body) moveFocus(button.current);
  };
}
