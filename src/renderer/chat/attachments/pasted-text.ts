/** A text field that holds more than this takes seconds for every key. */
export const LONGEST_TYPED_TEXT = 100_000;

/** A pasted text that is too long for the field, and goes with the message as a file. */
export class PastedText extends File {
  constructor(text: string) {
    super([text], 'pasted-text.txt', { type: 'text/plain' });
  }
}
