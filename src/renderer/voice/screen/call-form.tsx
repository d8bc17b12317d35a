/*
 * Collects the choices for a call and passes them to `onCall` when the button is pressed. They
 * start from storage, live in state while the form is open, and are written back one by one as
 * they change. Whether chat text goes along is never stored, so it is off whenever the form opens.
 * Escape and the back button both lead to `onBack`.
 */
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { readItem, writeItem } from '../../storage.ts';
import { Button, Check, Choice, Field, IconButton, moveFocus, Select } from '../../ui/index.ts';
import type { CallChoices, InputMode } from '../live/calls.ts';

const SPEEDS = [0.85, 1, 1.15, 1.3, 1.5];
const KEYS = { voice: 'chat.gptVoice', speed: 'chat.gptVoiceSpeed', inputMode: 'chat.gptInputMode' };

/**
 * Stored text counts only if it matches a known value; otherwise a default steps in. '1.15' gives
 * the speed 1.15, while '2' or nothing stored gives 1. A stored mode other than 'normal' becomes
 * 'guard'.
 */
const storedChoices = (): CallChoices => ({
  includeChatText: false,
  voice: readItem(KEYS.voice) === 'cedar' ? 'cedar' : 'marin',
  speed: SPEEDS.find((speed) => String(speed) === readItem(KEYS.speed)) ?? 1,
  inputMode: readItem(KEYS.inputMode) === 'normal' ? 'normal' : 'guard',
});

interface CallFormProps {
  /**
   * Disables only the call button; the choices can still be changed.
   */
  blocked: boolean;
  /**
   * Without it the tick isn't offered, and `includeChatText` stays false.
   */
  hasChatText: boolean;
  onBack(): void;
  onCall(choices: CallChoices): void;
}

/** Before a call: how it sounds, how it may be interrupted, and what it gets to know. */
export function CallForm({ blocked, hasChatText, onBack, onCall }: CallFormProps) {
  const { t } = useI18n();
  const [choices, setChoices] = useState(storedChoices);
  const back = useRef<HTMLButtonElement>(null);
  useLayoutEffect(() => moveFocus(back.current), []);

  // An effect event sees the `onBack` of the latest render, though the listener below is added
  // only once.
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    // Escape pressed on an option belongs to the open list of a select, and must not leave the
    // form too.
    if (event.key !== 'Escape' || event.target instanceof HTMLOptionElement) return;
    event.stopPropagation(); // before the popover hears it, and closes
    onBack();
  });
  // Listens on the window in the capture phase, so the key arrives here before any element gets
  // it, and stopping it there keeps it from them all.
  useEffect(() => {
    window.addEventListener('keydown', onKey, true);
    return () => window.removeEventListener('keydown', onKey, true);
  }, []);

  // State takes each value, storage all but 'verified'. Whoever stored 'normal' and then picks
  // 'verified' calls with 'verified', but finds 'normal' in the next form.
  function choose<Name extends keyof typeof KEYS>(name: Name, value: CallChoices[Name]): void {
    setChoices({ ...choices, [name]: value });
    // What costs extra is chosen anew for each call.
    if (value !== 'verified') writeItem(KEYS[name], String(value));
  }

  // 'verified' is offered only where the `audioGuard` flag is set.
  const modes: InputMode[] = window.quorvelRealtimeVoice.audioGuard
    ? ['normal', 'guard', 'verified']
    : ['normal', 'guard'];
  return (
    <div className="call-form">
      <header>
        <IconButton ref={back} icon="next" className="back" label={t('voice.modes.back')} onClick={onBack} />
        {t('voice.modes.gpt')}
      </header>
      <Field label={t('voice.modes.voice')} group>
        <Choice
          value={choices.voice}
          onChange={(voice) => choose('voice', voice)}
          options={[
            { value: 'marin', label: t('voice.modes.marin') },
            { value: 'cedar', label: t('voice.modes.cedar') },
          ]}
        />
      </Field>
      <Field label={t('voice.modes.speed')}>
        <Select value={choices.speed} onChange={(speed) => choose('speed', Number(speed))}>
          {SPEEDS.map((speed) => (
            <option key={speed} value={speed}>
              {speed === 1 ? t('voice.modes.standardSpeed') : `${speed}×`}
            </option>
          ))}
        </Select>
      </Field>
      <Field label={t('voice.modes.interruption')}>
        <Select value={choices.inputMode} onChange={(mode) => choose('inputMode', mode as InputMode)}>
          {modes.map((mode) => (
            <option key={mode} value={mode}>
              {t(`voice.modes.${mode}`)}
            </option>
          ))}
        </Select>
      </Field>
      {hasChatText && (
        // biome-ignore lint/a11y/noLabelWithoutControl: the check is one.
        <label className="tick">
          <Check
            checked={choices.includeChatText}
            onChange={(includeChatText) => setChoices({ ...choices, includeChatText })}
          />
          {t('voice.modes.includeText')}
        </label>
      )}
      <Button kind="primary" icon="voice" disabled={blocked} onClick={() => onCall(choices)}>
        {t('voice.modes.call')}
      </Button>
    </div>
  );
}
