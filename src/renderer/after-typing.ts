import { pause } from './pause.ts';
import { onWindowEvent } from './window-events.ts';

/** Longer than between two words. */
const REST_MS = 1000;

/** For a page that is to change unasked: whoever is typing there would lose the rest of the sentence. */
export async function afterTyping(): Promise<void> {
  let isTyping = document.activeElement?.matches('input, textarea') ?? false;
  const off = onWindowEvent('input', () => {
    isTyping = true;
  });
  while (isTyping) {
    isTyping = false;
    await pause(REST_MS);
  }
  off();
}
