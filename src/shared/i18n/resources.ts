/** The page's texts: English always, another language once it is asked for. */
import * as en from './en/index.ts';
import type { AppLocale } from './locales.ts';
import { countedText, type UiCatalog, type Values } from './translate.ts';

const LOADERS: Record<AppLocale, () => Promise<UiCatalog>> = {
  en: async () => en,
  ar: () => import('./ar/index.ts'),
  es: () => import('./es/index.ts'),
  he: () => import('./he/index.ts'),
  id: () => import('./id/index.ts'),
  ja: () => import('./ja/index.ts'),
  pl: () => import('./pl/index.ts'),
  'pt-BR': () => import('./pt-BR/index.ts'),
  'pt-PT': () => import('./pt-PT/index.ts'),
  tr: () => import('./tr/index.ts'),
  'zh-CN': () => import('./zh-CN/index.ts'),
  'zh-TW': () => import('./zh-TW/index.ts'),
};

const resources: Partial<Record<AppLocale, UiCatalog>> = { en };

export const isLocaleLoaded = (locale: AppLocale): boolean => locale in resources;

/** Until this has resolved, `locale` speaks English. */
export async function loadLocale(locale: AppLocale): Promise<UiCatalog> {
  resources[locale] ??= await LOADERS[locale]();
  return resources[locale];
}

/** For code outside of components: no default text. */
export const lookUp = (key: string, locale: string, values?: Values): string =>
  countedText(resources, key, locale, values);

/** For components: `count` chooses the form, and `defaultValue` stands in for a missing text. */
export const translate = (key: string, locale: string, values?: Values & { defaultValue?: string }): string =>
  countedText(resources, key, locale, values);
