/** The texts of the application in all its languages, for both processes. Catalogs: one file a language and namespace. */

export { APP_LOCALES, type AppLocale, DEFAULT_ACTIVE_LOCALE, FALLBACK_LOCALE, isAppLocale } from './locales.ts';
export { resources } from './resources.ts';
export { readKey, t, translate, type UiCatalog, type Values } from './translate.ts';
