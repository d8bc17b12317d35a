import { type KeyboardEvent, type ReactNode, useState } from 'react';
import { useI18n } from '../i18n/index.ts';
import { Field, Input } from './field.tsx';

interface TimeFieldProps {
  label: ReactNode;
  help?: ReactNode;
  /** "09:00"; empty while there is no time. */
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

/**
 * A time of day with 24 hours. The browser's own field follows the system's language instead of the window's.
 * What is no time stays as it was typed: put right by a guess, it would start things at an hour that nobody chose.
 */
export function TimeField({ label, help, value, onChange }: TimeFieldProps) {
  const { t } = useI18n();
  const [text, setText] = useState(value);
  /** Said only once the field is left: half a time is none yet. */
  const [wrong, setWrong] = useState(!value);

  function change(typed: string) {
    const time = readTime(typed);
    setText(typed);
    if (time) setWrong(false);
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
    <Field label={label} help={help} error={wrong && t('common.badTime')}>
      <Input
        className="num"
        inputMode="numeric"
        value={text}
        onChange={(event) => change(event.target.value)}
        onBlur={() => {
          setText(value || text);
          setWrong(!value);
        }}
        onKeyDown={onKeyDown}
      />
    </Field>
  );
}
