/** A text field that holds more than this takes seconds for every key. */
export const LONGEST_TYPED_TEXT = 100_000;

const nameOf = (number: number) => (number === 1 ? 'pasted-text.txt' : `pasted-text-${number}.txt`);

/** A pasted text that is too long for the field, and goes with the message as a file. */
export class PastedText extends File {
  constructor(text: BlobPart, number = 1) {
    super([text], nameOf(number), { type: 'text/plain' });
  }

  /** The same under a name that none of these files has. */
  beside(files: readonly { name: string }[]): PastedText {
    let number = 1;
    while (files.some(({ name }) => name === nameOf(number))) number++;
    return new PastedText(this, number);
  }
}
