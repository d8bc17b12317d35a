/*
 * Shows one credential of a profile as an input that reads its text from the store of
 * `ProfileKeys` and hands each keystroke to the queue there. Leaving the field flushes that queue
 * at once, and the local state then decides between a passing mark and an error that stays.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { whyNotSaved } from '../../refusal.ts';
import { useStore } from '../../store.ts';
import { Badge, Field, InputGroup, type InputGroupProps, SecretInput } from '../../ui/index.ts';
import type { ProfileKeys } from './profile-keys.ts';
import './key-field.css';

const MARK_MS = 2000;

interface KeyFieldProps extends Pick<InputGroupProps, 'placeholder' | 'name' | 'disabled'> {
  keys: ProfileKeys;
  /** Its name in `.env`. */
  variable: string;
  label: ReactNode;
  help: ReactNode;
  /** No secret: shown in the clear. */
  plain?: boolean;
  across?: boolean;
  onTyped?(value: string): void;
}

/** A credential that saves itself while it is typed. On leaving it, the user is told how that went. */
export function KeyField({ keys, variable, label, help, plain, across, onTyped, ...input }: KeyFieldProps) {
  const { t } = useI18n();
  const value = useStore(keys.values, (all) => all[variable] ?? '');
  const [state, setState] = useState<'typed' | 'saved' | 'refused'>();

  // The mark goes after its two seconds. Typing before that changes the state, and the cleanup
  // then stops the timer, so it can't wipe out the new state.
  useEffect(() => {
    if (state !== 'saved') return;
    const timer = setTimeout(() => setState(undefined), MARK_MS);
    return () => clearTimeout(timer);
  }, [state]);

  async function handleBlur() {
    const stored = await keys.flush();
    // The state is the one of the render whose handler ran: a field that was not typed in since
    // its last mark has nothing to report.
    if (state === undefined || state === 'saved') return;
    // A key can be pending although the flush succeeded, when more was typed after it; that isn't
    // a refusal. A text equal to the stored one was never written, and gets no mark.
    if (keys.isPending(variable)) setState(stored ? 'typed' : 'refused');
    else setState(keys.hasSavedChange(variable) ? 'saved' : undefined);
  }

  const Control = plain ? InputGroup : SecretInput;
  // The queue is shared, so another field's flush may have stored this key since. The error is
  // therefore tied to the key still being pending.
  const isRefused = state === 'refused' && keys.isPending(variable);
  return (
    <Field across={across} label={label} help={help} error={isRefused && whyNotSaved(keys.refusal())}>
      <Control
        {...input}
        data-no-loss={!isRefused || undefined}
        className="code"
        value={value}
        onChange={({ target }) => {
          setState('typed');
          keys.change(variable, target.value);
          onTyped?.(target.value);
        }}
        onBlur={handleBlur}
        end={
          <span role="status" className={state === 'saved' ? 'saved-mark' : 'hide'}>
            {state === 'saved' && <Badge tone="ok">{t('common.saved')}</Badge>}
          </span>
        }
      />
    </Field>
  );
}
