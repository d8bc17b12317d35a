export { APP_LOCALES, type AppLocale, directionOf } from '../../shared/i18n/index.ts';
export { gapAfter, joined } from './joined.ts';
export { adoptSavedLocale, fetchTexts, getLocale, setLocale, t, useI18n } from './locale.ts';
export { quoted } from './quoted.ts';
