import { type ChangeEvent, useState } from 'react';

/** Chinese input methods also write wide digits and signs. */
const plain = (text: string) => text.normalize('NFKC');

/**
 * For a text field whose owner keeps only digits or the signs of an amount: `change` hears plain ones, and nothing while
 * an input method still composes, since a changed text would end that.
 */
export function usePlainDigits(value: string, change: (text: string) => void) {
  const [composed, setComposed] = useState<string>();

  function take(field: HTMLInputElement): void {
    setComposed(undefined);
    const at = plain(field.value.slice(0, field.selectionStart ?? undefined)).length;
    if (plain(field.value) !== field.value) {
      field.value = plain(field.value);
      field.setSelectionRange(at, at); // or the next digit would stand at the end
    }
    change(field.value);
  }

  return {
    value: composed ?? value,
    onChange({ target, nativeEvent }: ChangeEvent<HTMLInputElement>) {
      if ((nativeEvent as InputEvent).isComposing) setComposed(target.value);
      else take(target);
    },
    onCompositionEnd: ({ currentTarget }: { currentTarget: HTMLInputElement }) => take(currentTarget),
  };
}
