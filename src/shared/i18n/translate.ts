import { FALLBACK_LOCALE } from './locales.ts';
import { resources } from './resources.ts';

/** The texts of one namespace in one language: groups of texts, at most three deep. */
export interface UiCatalog {
  readonly [name: string]: string | UiCatalog;
}

/** What stands for "{{name}}" in a text. */
export type Values = Readonly<Record<string, unknown>>;

/** The text under a dotted key; nothing for a missing one, and for a whole group. */
export function readKey(catalog: UiCatalog | undefined, key: string): string | undefined {
  let found: string | UiCatalog | undefined = catalog;
  for (const name of key.split('.')) {
    if (typeof found !== 'object' || !Object.hasOwn(found, name)) return undefined;
    found = found[name];
  }
  return typeof found === 'string' ? found : undefined;
}

function fill(text: string, values: Values | undefined): string {
  let filled = text;
  for (const [name, value] of Object.entries(values ?? {}))
    filled = filled.replaceAll(`{{${name}}}`, () => String(value));
  return filled;
}

/** The text of `key` in `locale`, else in English, else the key itself. An empty text is a text. */
export function t(key: string, locale: string, values?: Values): string {
  return fill(textOf(locale, key) ?? textOf(FALLBACK_LOCALE, key) ?? key, values);
}

function textOf(locale: string, key: string): string | undefined {
  return readKey(resources[locale]?.translation, key);
}

/** The form for a number lies under `key_one` or, for all other numbers, under `key_other` or the key itself. */
function formOf(locale: string, key: string, count: unknown): string | undefined {
  if (typeof count !== 'number') return textOf(locale, key);
  const one = new Intl.PluralRules(locale).select(count) === 'one' ? textOf(locale, `${key}_one`) : undefined;
  return one ?? textOf(locale, `${key}_other`) ?? textOf(locale, key);
}

/** Like `t`, for components: `count` also chooses the form, and `defaultValue` stands in for a missing text. */
export function translate(key: string, locale: string, values?: Values & { defaultValue?: string }): string {
  const text = formOf(locale, key, values?.count) ?? formOf(FALLBACK_LOCALE, key, values?.count);
  return fill(text ?? values?.defaultValue ?? key, values);
}
