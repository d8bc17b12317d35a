import { useI18n } from '../i18n/index.ts';
import { Field, Input, SecretInput } from '../ui/index.ts';

interface RemoteForm {
  url: string;
  key: string;
}

interface RemoteFieldsProps {
  value: RemoteForm;
  onChange(value: RemoteForm): void;
  /** What is wrong with the address. */
  error?: string;
}

export function RemoteFields({ value, onChange, error }: RemoteFieldsProps) {
  const { t } = useI18n();
  return (
    <>
      <Field label={t('settings.remoteUrl')} help={t('settings.remoteUrlHint')} error={error}>
        <Input
          type="url"
          className="code"
          spellCheck={false}
          placeholder="http://192.168.1.100:8642"
          value={value.url}
          onChange={({ target }) => onChange({ ...value, url: target.value })}
        />
      </Field>
      <Field label={t('settings.remoteApiKey')} help={t('settings.remoteApiKeyHint')}>
        <SecretInput
          placeholder={t('settings.remoteApiKey')}
          value={value.key}
          // The dots go as a whole: a part of them is no part of the key.
          onChange={({ target }) => onChange({ ...value, key: target.value.replaceAll('•', '') })}
        />
      </Field>
    </>
  );
}
