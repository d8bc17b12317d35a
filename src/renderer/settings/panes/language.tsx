import { APP_LOCALES, type AppLocale, useI18n } from '../../i18n/index.ts';
import { useStore } from '../../store.ts';
import { Field, Select } from '../../ui/index.ts';
import { runsElsewhere } from '../connection/store.ts';
import { useSettings } from '../settings-data.ts';
import { StoredSwitch } from '../stored-switch.tsx';

/** Each language under its own name, so that everybody finds theirs. */
const LANGUAGE_NATIVE_NAMES: Record<AppLocale, string> = {
  en: 'English',
  ar: 'العربية',
  es: 'Español',
  he: 'עברית',
  id: 'Bahasa Indonesia',
  ja: '日本語',
  pl: 'Polski',
  'pt-BR': 'Português (BR)',
  'pt-PT': 'Português (PT)',
  tr: 'Türkçe',
  'zh-CN': '简体中文',
  'zh-TW': '繁體中文（台灣）',
};

export function LanguagePane() {
  const { t, locale, setLocale } = useI18n();
  const isElsewhere = useStore(useSettings().connection, runsElsewhere);
  return (
    <div className="list">
      <Field across label={t('settings.language.label')}>
        <Select value={locale} onChange={(next) => setLocale(next as AppLocale)}>
          {APP_LOCALES.map((code) => (
            <option key={code} value={code} lang={code}>
              {LANGUAGE_NATIVE_NAMES[code]}
            </option>
          ))}
        </Select>
      </Field>
      <StoredSwitch
        label={t('settings.reasoning.chinesePrompt')}
        help={isElsewhere ? t('remote.onlyForLocalEngine') : undefined}
        failure={t('settings.reasoning.chinesePromptFailed')}
        read={() => window.ostrelAPI.getChineseReasoningEnabled()}
        write={(enabled) => window.ostrelAPI.setChineseReasoningEnabled(enabled)}
      />
    </div>
  );
}
