import type { appChannels } from '../../bridge/channels/app.ts';
import type { Handlers } from '../../bridge/index.ts';
import { type AppLocale, DEFAULT_ACTIVE_LOCALE, isAppLocale } from '../../shared/i18n/index.ts';
import { changeDesktopConfig, readDesktopConfig } from '../engine-files/index.ts';

let active: string = DEFAULT_ACTIVE_LOCALE;

function readSavedLocale(): AppLocale | undefined {
  const { locale } = readDesktopConfig();
  return isAppLocale(locale) ? locale : undefined;
}

/** The language of the application: the user's choice, else the one last set. */
export const getAppLocale = (): string => readSavedLocale() ?? (active || DEFAULT_ACTIVE_LOCALE);

/** Takes any value and keeps it; one that isn't a language lasts no longer than this process. */
export function setAppLocale(locale: string): string {
  active = locale;
  changeDesktopConfig((config) => ({ ...config, locale }));
  return locale;
}

export const localeHandlers: Pick<Handlers<typeof appChannels>, 'get-locale' | 'set-locale'> = {
  'get-locale': getAppLocale,
  'set-locale': setAppLocale,
};
