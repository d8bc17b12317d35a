/** The languages of the interface. */
export const APP_LOCALES = [
  'en',
  'ar',
  'es',
  'he',
  'id',
  'ja',
  'pl',
  'pt-BR',
  'pt-PT',
  'tr',
  'zh-CN',
  'zh-TW',
] as const;

export type AppLocale = (typeof APP_LOCALES)[number];

/** Answers for every text that the active language lacks. */
export const FALLBACK_LOCALE: AppLocale = 'en';

/** Spoken until the user's own choice is known. */
export const DEFAULT_ACTIVE_LOCALE: AppLocale = 'zh-CN';

export function isAppLocale(value: unknown): value is AppLocale {
  return APP_LOCALES.includes(value as AppLocale);
}

export function directionOf(locale: string): 'ltr' | 'rtl' {
  return locale === 'ar' || locale === 'he' ? 'rtl' : 'ltr';
}

/** For what is said where the user's choice can't be read, or beside the system's own dialogs. */
export function systemLocale(system = Intl.DateTimeFormat().resolvedOptions().locale): AppLocale {
  return system.startsWith('zh') ? 'zh-CN' : FALLBACK_LOCALE;
}
