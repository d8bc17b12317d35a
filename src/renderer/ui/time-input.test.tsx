/*
 * Changes a time input in one go and then leaves it, checking what the caller hears at both
 * moments.
 */
import { fireEvent, render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { TimeInput } from './time-input.tsx';

test.each([
  ['7', '07:00', '07:00'],
  ['730', '07:30', '07:30'],
  ['7.30', '07:30', '07:30'],
  ['１８：０５', '18:05', '18:05'],
  ['24:00', '', '09:00'],
  ['9:6', '', '09:00'],
])('"%s" is the time "%s", and once the field is left it says "%s"', (typed, heard, left) => {
  const onChange = vi.fn();
  render(<TimeInput value="09:00" onChange={onChange} />);
  const field = screen.getByRole<HTMLInputElement>('textbox');
  fireEvent.change(field, { target: { value: typed } });
  expect(onChange).toHaveBeenLastCalledWith(heard);
  fireEvent.blur(field);
  // Leaving reports the last valid time again, so "24:00" is first heard as empty, then as
  // "09:00".
  expect(onChange).toHaveBeenLastCalledWith(left);
  expect(field.value).toBe(left);
});
