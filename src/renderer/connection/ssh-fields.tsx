import type { ComponentProps, ReactNode } from 'react';
import { useI18n } from '../i18n/index.ts';
import { Field, Input } from '../ui/index.ts';
import type { SshErrors, SshForm } from './ssh-form.ts';

interface SshFieldsProps {
  value: SshForm;
  onChange(value: SshForm): void;
  errors?: SshErrors;
  /** The text below the fields; it gets the target as `cmd`. */
  hintKey?: string;
  autoFocus?: boolean;
}

export function SshFields({ value, onChange, errors = {}, hintKey = 'settings.sshHint', autoFocus }: SshFieldsProps) {
  const { t } = useI18n();
  const field = (name: keyof SshForm, label: ReactNode, input: ComponentProps<'input'>) => (
    <Field label={label} error={errors[name] && t(errors[name])}>
      <Input
        spellCheck={false}
        {...input}
        value={value[name]}
        onChange={({ target }) => onChange({ ...value, [name]: target.value })}
      />
    </Field>
  );
  const keyPath = (
    <>
      {t('settings.sshKeyPath')} <span className="note faint">{t('settings.sshKeyPathOptional')}</span>
    </>
  );
  const cmd = `${value.username.trim() || 'user'}@${value.host.trim() || 'host'}`;
  return (
    <>
      <div className="two">
        {field('host', t('settings.sshHost'), { autoFocus, placeholder: t('settings.sshHostPlaceholder') })}
        {field('port', t('settings.sshPort'), { inputMode: 'numeric', placeholder: '22' })}
        {field('username', t('settings.sshUsername'), { placeholder: t('settings.sshUsernamePlaceholder') })}
        {field('remotePort', t('settings.sshRemotePort'), { inputMode: 'numeric', placeholder: '8642' })}
      </div>
      {field('keyPath', keyPath, {
        className: 'code',
        placeholder: '~/.ssh/id_rsa',
      })}
      <p className="note soft">{t(hintKey, { cmd })}</p>
    </>
  );
}
