import { useMemo } from 'react';
import {
  type AppLocale,
  DEFAULT_ACTIVE_LOCALE,
  directionOf,
  isAppLocale,
  isLocaleLoaded,
  loadLocale,
  lookUp,
  type TextOf,
  translate,
  type Values,
} from '../../shared/i18n/index.ts';
import { readItem, writeItem } from '../storage.ts';
import { createStore, useStore } from '../store.ts';

const LOCALE_STORAGE_KEY = 'quorvel-locale';

function readStored(): AppLocale | undefined {
  const stored = readItem(LOCALE_STORAGE_KEY);
  return isAppLocale(stored) ? stored : undefined;
}

const current = createStore(readStored() ?? DEFAULT_ACTIVE_LOCALE);
current.subscribe(announce);
announce();

function announce() {
  document.documentElement.lang = current.get();
  document.documentElement.dir = directionOf(current.get());
}

export function getLocale(): AppLocale {
  return current.get();
}

/** The language last asked for: the texts of an earlier one may arrive later. */
let wanted = current.get();

/** Speaks another language as soon as its texts are there, without keeping it. */
export function setLocale(next: AppLocale): AppLocale {
  wanted = next;
  if (isLocaleLoaded(next)) current.set(next);
  else void fetchTexts(next).then(() => wanted === next && current.set(next));
  return next;
}

/** Never rejects: a language whose texts can't be fetched speaks English. */
export async function fetchTexts(locale: AppLocale = current.get()): Promise<void> {
  await loadLocale(locale).catch((error) => console.error(`[i18n] No texts for ${locale}:`, error));
}

/** The user's choice: kept by the page and by the application, whose own texts follow it. */
function chooseLocale(next: AppLocale): void {
  setLocale(next);
  writeItem(LOCALE_STORAGE_KEY, next);
  // A refused save costs nothing but the application's own texts: the page keeps its copy.
  window.ostrelAPI.setLocale(next).catch(() => {});
}

/** Where the page keeps no choice, the application's counts; else the application follows the page. */
export async function adoptSavedLocale(): Promise<void> {
  const stored = readStored();
  if (stored) {
    await window.ostrelAPI.setLocale(stored).catch(() => {});
    return;
  }
  const saved: unknown = await window.ostrelAPI.getLocale().catch(() => undefined);
  if (isAppLocale(saved) && !readStored()) setLocale(saved);
}

/** The text of `key` for code outside of components: no default text. */
export function t<Key extends string>(key: Key, lang: string = current.get(), options?: Values) {
  return lookUp(key, lang, options) as TextOf<Key>;
}

/** The texts in the user's language; redraws when it changes. */
export function useI18n() {
  const locale = useStore(current);
  return useMemo(
    () => ({
      locale,
      setLocale: chooseLocale,
      t: <Key extends string>(key: Key, values?: Values & { defaultValue?: string }) =>
        translate(key, locale, values) as TextOf<Key>,
    }),
    [locale],
  );
}
