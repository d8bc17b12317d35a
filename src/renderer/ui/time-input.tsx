import { type KeyboardEvent, useState } from 'react';
import { Input } from './field.tsx';

interface TimeInputProps {
  /** "09:00". */
  value: string;
  /** Hears an empty text while what is being typed is no time. */
  onChange(value: string): void;
}

const two = (part: number | string) => String(part).padStart(2, '0');

/** Also "9", "930", "9.30", and what a Chinese keyboard writes. */
function readTime(typed: string): string {
  const [, hour = '', minute = '0'] = /^(\d{1,2}?)(?:\D?(\d\d))?$/.exec(typed.normalize('NFKC').trim()) ?? [];
  return hour && Number(hour) < 24 && Number(minute) < 60 ? `${two(hour)}:${two(minute)}` : '';
}

/** A time of day with 24 hours. The browser's own field follows the system's language instead of the window's. */
export function TimeInput({ value, onChange }: TimeInputProps) {
  const [text, setText] = useState(value);
  const [last, setLast] = useState(value);

  function change(typed: string) {
    const time = readTime(typed);
    setText(typed);
    if (time) setLast(time);
    onChange(time);
  }

  /** The arrows change the hour or the minute, whichever the caret stands in. */
  function onKeyDown(event: KeyboardEvent<HTMLInputElement>) {
    const step = { ArrowUp: 1, ArrowDown: -1 }[event.key];
    if (!step || !value) return;
    event.preventDefault();
    const field = event.currentTarget;
    const inHour = (field.selectionStart ?? 0) <= text.search(/\D|$/);
    const [hour = 0, minute = 0] = value.split(':').map(Number);
    const next = inHour ? [(hour + step + 24) % 24, minute] : [hour, (minute + step + 60) % 60];
    change(next.map(two).join(':'));
    requestAnimationFrame(() => field.setSelectionRange(inHour ? 0 : 3, inHour ? 2 : 5));
  }

  return (
    <Input
      className="num"
      inputMode="numeric"
      autoComplete="off"
      maxLength={5}
      value={text}
      onChange={(event) => change(event.target.value)}
      onBlur={() => change(last)}
      onKeyDown={onKeyDown}
    />
  );
}
