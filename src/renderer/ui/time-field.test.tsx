/*
 * Types each text into a time field held by a small form, then leaves it, checking what the form
 * heard, what the field shows and when the error appears.
 */
import { fireEvent, render, screen } from '@testing-library/react';
import { useState } from 'react';
import { expect, test } from 'vitest';
import { TimeField } from './time-field.tsx';

function Form() {
  const [time, setTime] = useState('09:00');
  return (
    <>
      <TimeField label="At" value={time} onChange={setTime} />
      <output>{time}</output>
    </>
  );
}

test.each([
  ['7', '07:00', '07:00'],
  ['730', '07:30', '07:30'],
  ['7.30', '07:30', '07:30'],
  ['１８：０５', '18:05', '18:05'],
  ['24:00', '', '24:00'],
  ['9:6', '', '9:6'],
  ['下午3点', '', '下午3点'],
  ['09:30 PM', '', '09:30 PM'],
  ['', '', ''],
])('"%s" is the time "%s", and once the field is left it says "%s"', (typed, heard, left) => {
  render(<Form />);
  const field = screen.getByLabelText<HTMLInputElement>('At');
  // Grows the text one character at a time, starting from empty: "730" passes through "73", which
  // is no time, and must not raise an alert yet.
  for (let end = 0; end <= typed.length; end++) fireEvent.change(field, { target: { value: typed.slice(0, end) } });
  expect(screen.queryByRole('alert')).toBeNull();
  fireEvent.blur(field);
  expect(screen.getByRole('status').textContent).toBe(heard);
  expect(field.value).toBe(left);
  expect(screen.queryByRole('alert') === null).toBe(heard !== '');
});
