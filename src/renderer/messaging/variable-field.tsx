/*
 * Edits one platform variable as a secret, a yes/no choice or plain text, depending on its record
 * and key. The parent holds the draft, and each edit is reported through `onChange`, where
 * undefined withdraws the change.
 */
import type { ChangeEvent } from 'react';
import { isYes, type MessagingPlatform } from '../../shared/messaging/records.ts';
import { useI18n } from '../i18n/index.ts';
import { Field, IconButton, Input, SecretInput, Select } from '../ui/index.ts';
import { variableLabel } from './words.ts';

interface VariableFieldProps {
  variable: MessagingPlatform['env_vars'][number];
  /** Nothing keeps what is stored; the empty text clears it. */
  draft?: string;
  onChange(draft?: string): void;
}

export function VariableField({ variable, draft, onChange }: VariableFieldProps) {
  const { t } = useI18n();
  const { key, is_set, value } = variable;
  const label = variableLabel(variable, t);
  const help = t(`gateway.envVar.${key}.description`, { defaultValue: variable.description || key });
  // Text equal to the stored value is no change. If no value is known, typing "a" and deleting it
  // again gives undefined, not the empty text, so a saved secret survives; the trash button clears
  // it by passing the empty text itself.
  const take = (text: string) => onChange(text === (value ?? '') ? undefined : text);
  const typed = ({ target }: ChangeEvent<HTMLInputElement>) => take(target.value);
  const shown = draft ?? value ?? '';
  // Compared with the empty text exactly, since an undefined draft means that nothing was touched.
  const cleared = draft === '';

  return (
    <Field label={label} help={help}>
      {variable.is_password ? (
        <SecretInput
          value={draft ?? ''}
          placeholder={cleared ? t('gateway.clearedWhenSaved') : is_set ? t('gateway.secretSaved') : undefined}
          onChange={typed}
          end={
            is_set && (
              <IconButton
                icon={cleared ? 'undo' : 'trash'}
                label={t(cleared ? 'gateway.keepSaved' : 'gateway.clearSaved')}
                onClick={() => onChange(cleared ? undefined : '')}
              />
            )
          }
        />
      ) : key.endsWith('_ENABLED') ? (
        <Select className="code" value={shown && String(isYes(shown))} onChange={take}>
          {['', 'true', 'false'].map((choice) => (
            <option key={choice}>{choice}</option>
          ))}
        </Select>
      ) : (
        <Input className="code" spellCheck={false} value={shown} onChange={typed} />
      )}
    </Field>
  );
}
