export { APP_LOCALES, type AppLocale } from '../../shared/i18n/index.ts';
export { adoptSavedLocale, directionOf, fetchTexts, getLocale, setLocale, t, useI18n } from './locale.ts';
