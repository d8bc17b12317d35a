import { APP_LOCALES, type AppLocale, useI18n } from '../i18n/index.ts';
import { Select } from '../ui/index.ts';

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

/** Changes the language of the interface, on this device. Inside of a field it needs no label. */
export function LanguageSelect({ label }: { label?: string }) {
  const { locale, setLocale } = useI18n();
  return (
    <Select value={locale} aria-label={label} onChange={(next) => setLocale(next as AppLocale)}>
      {APP_LOCALES.map((code) => (
        <option key={code} value={code} lang={code}>
          {LANGUAGE_NATIVE_NAMES[code]}
        </option>
      ))}
    </Select>
  );
}
