import type { ChangeEvent } from 'react';
import type { MessagingPlatform } from '../../shared/messaging/records.ts';
import { useI18n } from '../i18n/index.ts';
import { Field, IconButton, Input, SecretInput } from '../ui/index.ts';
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
  const typed = ({ target }: ChangeEvent<HTMLInputElement>) =>
    onChange(target.value === (value ?? '') ? undefined : target.value);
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
      ) : (
        <Input className="code" spellCheck={false} value={draft ?? value ?? ''} onChange={typed} />
      )}
    </Field>
  );
}
