import { pause } from './pause.ts';
import { all, onWindowEvent } from './window-events.ts';

/** Longer than between two words. */
const REST_MS = 1000;
/** Whoever writes with an input method looks for each character in a list. */
const CHOICE_RESTS = 10;

/** For a page that is to change unasked: whoever is typing there would lose the rest of the sentence. */
export async function afterTyping(): Promise<void> {
  let rests = document.activeElement?.matches('input, textarea') ? 1 : 0;
  const off = all(
    onWindowEvent('input', (event) => {
      rests = (event as InputEvent).isComposing ? CHOICE_RESTS : 1;
    }),
    onWindowEvent('compositionend', () => {
      rests = 1;
    }),
  );
  while (rests > 0) {
    rests -= 1;
    await pause(REST_MS);
  }
  off();
}
