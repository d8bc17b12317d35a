import { mayTakeFocusLater, moveFocus } from '../../ui/index.ts';
import type { InputHandle } from './types.ts';

/** Brings the user to a tab's input, as soon as its page has one. */
export function createInputFocus(first: string) {
  const inputs = new Map<string, InputHandle>();
  let wanted: string | undefined = first;

  function focus(): void {
    const input = wanted && inputs.get(wanted);
    if (!input) return;
    wanted = undefined;
    // By then the page is the one in front, and can take the focus.
    requestAnimationFrame(() => input.focus());
  }

  return {
    /** Only the latest wish counts. */
    want(runId: string): void {
      wanted = runId;
      focus();
    },
    /** For a tab that takes time to open. */
    wantLater(): (runId: string) => void {
      const mayTake = mayTakeFocusLater();
      return (runId) => mayTake() && this.want(runId);
    },
    /** For a tab that takes the place of the one in front: whoever types in that goes on in this. */
    wantInstead(): (runId: string) => void {
      const wasInChat = document.activeElement?.matches('body, [role="tabpanel"] *');
      const goOnIn = this.wantLater();
      return (runId) => wasInChat && goOnIn(runId);
    },
    isWriting: () => document.activeElement?.matches('input, textarea') === true,
    /** At once, so that the key that is being pressed goes there. */
    takeKey: (runId: string): void => inputs.get(runId)?.focus(),
    /** Something was chosen beside the input: whoever did goes on typing, unless the choice has led elsewhere. */
    wantAfterChoice(runId: string): void {
      if (document.activeElement?.matches('body, .input-toolbar *')) this.want(runId);
    },
    /** After a tab has gone: whoever is closing several from the list of tabs stays there. */
    wantAfterClose(runId: string): void {
      const list = document.activeElement?.closest('.open-tabs[data-state="open"]');
      if (list) moveFocus(list.querySelector('input'));
      else this.want(runId);
    },
    handleInputReady(runId: string, input: InputHandle | null): void {
      if (input) inputs.set(runId, input);
      else inputs.delete(runId);
      focus();
    },
  };
}
