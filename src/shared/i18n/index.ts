/**
 * The texts of the application: a folder for each language, a file for each namespace, listed in the folder's index.
 * English and Chinese have every text; the others have whole groups, and English answers the rest.
 */

export {
  APP_LOCALES,
  type AppLocale,
  DEFAULT_ACTIVE_LOCALE,
  directionOf,
  FALLBACK_LOCALE,
  isAppLocale,
  systemLocale,
} from './locales.ts';
export { t } from './main-texts.ts';
export { isLocaleLoaded, loadLocale, lookUp, translate } from './resources.ts';
export type { TextOf } from './text-of.ts';
export type { UiCatalog, Values } from './translate.ts';
