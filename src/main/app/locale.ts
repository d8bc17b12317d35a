import { join } from 'node:path';
import type { appChannels } from '../../bridge/channels/app.ts';
import type { Handlers } from '../../bridge/index.ts';
import { textWhenFree } from '../../platform/files/index.ts';
import { type AppLocale, DEFAULT_ACTIVE_LOCALE, isAppLocale } from '../../shared/i18n/index.ts';
import { fieldsOf, jsonOf } from '../../shared/record.ts';
import { readDesktopConfig } from '../engine-files/index.ts';
import { replaceFile } from '../roots/index.ts';

let deviceFile = '';
let active: string | undefined;

/** The language belongs to the device, as the page's does: it stays when another data root is opened. */
export function keepLocaleIn(userData: string): void {
  deviceFile = join(userData, 'language.json');
  active = readDeviceLocale() ?? takeOverRootLocale();
}

/** Chosen in an earlier version, it counts for the device: the next data root to be opened may have none. */
function takeOverRootLocale(): AppLocale | undefined {
  const locale = readRootLocale();
  try {
    if (locale) replaceFile(deviceFile, JSON.stringify({ locale }));
  } catch (error) {
    console.warn('[locale] not kept for the device:', (error as Error).message);
  }
  return locale;
}

function readDeviceLocale(): AppLocale | undefined {
  try {
    const { locale } = fieldsOf(jsonOf(textWhenFree(deviceFile)));
    return isAppLocale(locale) ? locale : undefined;
  } catch {
    return undefined; // nobody has chosen yet
  }
}

/** What earlier versions kept for each data root. */
function readRootLocale(): AppLocale | undefined {
  try {
    const { locale } = readDesktopConfig();
    return isAppLocale(locale) ? locale : undefined;
  } catch {
    return undefined; // whoever needs the connection says that the file can't be read
  }
}

/** The language of the application: the one chosen on this device, else the data root's own. */
export const getAppLocale = (): string => active || readRootLocale() || DEFAULT_ACTIVE_LOCALE;

/** Takes any value and keeps it; one that isn't a language lasts no longer than this process. */
export function setAppLocale(locale: string): string {
  if (locale === active) return locale;
  active = locale;
  if (deviceFile) replaceFile(deviceFile, JSON.stringify({ locale }));
  return locale;
}

export const localeHandlers: Pick<Handlers<typeof appChannels>, 'get-locale' | 'set-locale'> = {
  'get-locale': getAppLocale,
  'set-locale': setAppLocale,
};
