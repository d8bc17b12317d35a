/*
 * Follows one key field through focus, typing, leaving and submitting, and checks when its whole
 * content is selected. A second test checks what a paste leaves in the field.
 */
import { fireEvent, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, test } from 'vitest';
import { setLocale } from '../i18n/index.ts';
import { SecretInput } from './index.ts';

test('a pasted key takes the place of the stored one, however the field was reached, but never of half a key', async () => {
  // The button is looked up further down by its English name.
  await setLocale('en');
  const { rerender } = render(<SecretInput autoFocus aria-label="Key" value="" onChange={() => {}} />);
  const field = screen.getByLabelText<HTMLInputElement>('Key');
  const selected = () => field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0);
  // The same field stays mounted and focused, so no new focus event comes; the changed value alone
  // has to trigger the selection.
  rerender(<SecretInput aria-label="Key" value="old-key" onChange={() => {}} />);
  expect(selected()).toBe('old-key'); // it was read after the field had the focus

  // A caret amid the dots, so that a full selection afterwards can come only from the press.
  field.setSelectionRange(3, 3);
  await userEvent.click(field);
  expect(selected()).toBe('old-key');

  // Marks the field as half typed without changing its value.
  fireEvent.input(field);
  field.setSelectionRange(3, 3);
  // The bare event leaves `document.activeElement` on the field, which is how the component tells
  // a left window from a left field.
  fireEvent.blur(field); // The window is left, not the field.
  fireEvent.focus(field);
  await userEvent.click(field);
  expect(selected()).toBe('');

  // This one really moves the focus away, so the half typed mark is dropped and coming back
  // selects everything.
  field.blur();
  field.focus();
  expect(selected()).toBe('old-key');

  field.setSelectionRange(3, 3);
  fireEvent.input(field);
  fireEvent.mouseDown(screen.getByRole('button', { name: 'Show' }));
  expect(document.activeElement).toBe(field); // half a key was only looked at
  // Enter drops the mark set by the input above and selects at once, as the dots are still
  // showing.
  fireEvent.keyDown(field, { key: 'Enter' });
  expect(selected()).toBe('old-key'); // it may be refused
});

test('what nobody can see of a pasted key isn’t part of it', async () => {
  // A browser's own edit, which this page lacks.
  document.execCommand = (_, __, value) => fireEvent.input(document.activeElement as Element, { target: { value } });
  // Holds each value the field reports. A single entry at the end also shows that the raw text
  // wasn't inserted besides the cleaned one.
  const typed: string[] = [];
  render(<SecretInput aria-label="Key" value="" onChange={({ target }) => typed.push(target.value)} />);
  await userEvent.click(screen.getByLabelText('Key'));
  await userEvent.paste('\u200esk-a\u200b');
  expect(typed).toEqual(['sk-a']);
});
