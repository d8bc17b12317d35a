import { type ChangeEvent, useState } from 'react';

/** Chinese input methods also write wide digits and signs. */
const plain = (text: string) => text.normalize('NFKC');

/** For a text field whose owner keeps only digits or the signs of an amount: `change` hears plain ones. */
export const usePlainDigits = (value: string, change: (text: string) => void) => useRewritten(value, change, plain);

/**
 * For a text field that writes what is typed in another way, sign by sign. `change` hears nothing while an input method
 * still composes, since a changed text would end that.
 */
export function useRewritten(value: string, change: (text: string) => void, rewrite: (text: string) => string) {
  const [composed, setComposed] = useState<string>();

  function take(field: HTMLInputElement): void {
    setComposed(undefined);
    const at = rewrite(field.value.slice(0, field.selectionStart ?? undefined)).length;
    if (rewrite(field.value) !== field.value) {
      field.value = rewrite(field.value);
      field.setSelectionRange(at, at); // or the next sign would stand at the end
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
