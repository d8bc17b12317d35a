import { ifText } from '../record.ts';
import { directionOf, FALLBACK_LOCALE } from './locales.ts';

/** Texts in groups. A whole language is one too: its groups are the namespaces. */
export interface UiCatalog {
  readonly [name: string]: string | UiCatalog;
}

/** Texts by language. What a language lacks is said in English. */
export type Languages = Readonly<Record<string, UiCatalog | undefined>>;

/** What stands for "{{name}}" in a text. */
export type Values = Readonly<Record<string, string | number | boolean | null | undefined>>;

/** The text under a dotted key; nothing for a missing one, and for a whole group. */
export function readKey(catalog: UiCatalog | undefined, key: string): string | undefined {
  let found: string | UiCatalog | undefined = catalog;
  for (const name of key.split('.')) {
    if (typeof found !== 'object' || !Object.hasOwn(found, name)) return undefined;
    found = found[name];
  }
  return ifText(found);
}

/** In one pass: a title or a file name that itself holds "{{name}}" stays as it is. */
function fill(text: string, values: Values = {}): string {
  return text.replace(/\{\{(\w+)\}\}/g, (place, name) => (Object.hasOwn(values, name) ? String(values[name]) : place));
}

/**
 * Fills the text. On a page that runs from the right, marks hold figures and signs to their English: "1 failed" would read
 * "failed 1". A sentence in the page's own language would take its direction from a Latin name at its beginning.
 */
function say(text: string, locale: string, values?: Values): string {
  const said = fill(text, values);
  if (directionOf(locale) === 'ltr' || !/[a-z]/i.test(said)) return said;
  if (/[\u0590-\u08ff]/.test(text)) return /^\P{L}*[a-z]/iu.test(said) ? `\u200f${said}` : said;
  return said.replace(/^(?![a-z‹])|(?<![a-z])$/gi, '\u200e'); // the arrow of a way back turns round
}

/** The text of `key` in `locale`, else in English, else the key itself. An empty text is a text. */
export function plainText(languages: Languages, key: string, locale: string, values?: Values): string {
  const text = readKey(languages[locale], key) ?? readKey(languages[FALLBACK_LOCALE], key) ?? key;
  return say(text, locale, values);
}

/** Like `plainText`, but `count` also chooses the form, and `defaultValue` stands in for a missing text. */
export function countedText(
  languages: Languages,
  key: string,
  locale: string,
  values?: Values & { defaultValue?: string },
): string {
  const formIn = (language: string) => formOf(languages[language], language, key, values?.count);
  const text = formIn(locale) ?? formIn(FALLBACK_LOCALE) ?? values?.defaultValue ?? key;
  return say(text, locale, values);
}

/** The form for a number lies under `key_one` or, for all other numbers, under `key_other` or the key itself. */
function formOf(catalog: UiCatalog | undefined, locale: string, key: string, count: unknown): string | undefined {
  if (typeof count !== 'number') return readKey(catalog, key);
  const one = readKey(catalog, `${key}_one`);
  if (one !== undefined && new Intl.PluralRules(locale).select(count) === 'one') return one;
  return readKey(catalog, `${key}_other`) ?? readKey(catalog, key);
}
