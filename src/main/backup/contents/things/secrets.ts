/** What of a thing can be shown. Only the value of a secret is hidden, and never a command. */
import { isMapping } from '../../../shared-files/index.ts';

const SECRET = /(?:key|token|secret|password|passwd|passphrase|pwd|_pat|credential|authorization|cookie)s?$/i;
/** What reads like one could be run by some other command, and is shown for all its name says. */
const COMMAND = /\s.*[$`;|&<>(/]|[$`;|&<>(/].*\s/s;
const LOGIN = /^(?:bearer|basic|token)\s+\S+$/i;
export const HIDDEN = '•••';

export const isSecretName = (name: string) => SECRET.test(name);

/** A value as text: an address alone without its password and query, a secret not at all. */
export function shownValue(name: string, value: unknown): string {
  if (Array.isArray(value) && value.length > 0 && value.every((word) => typeof word === 'string')) {
    const isCommand = !isSecretName(name) && !value.every(addressOf);
    return value.map((word) => (isCommand ? word : shownValue(name, word))).join(' ');
  }
  const text = typeof value === 'string' ? value : shownJson(name, value);
  if (isSecretName(name) && (LOGIN.test(text) || !COMMAND.test(text))) return HIDDEN;
  return addressOf(text)?.plain ?? text;
}

/** Each field on a line of its own; `unsaid` are the names of those that say nothing to a reader. */
export const shownFields = (fields: Record<string, unknown>, unsaid = /^$/): string =>
  Object.entries(fields)
    .filter(([name, value]) => !unsaid.test(name) && value !== null && value !== '' && contentOf(value) !== '[]')
    .map(([name, value]) => `${name}: ${shownValue(name, value)}`)
    .join('\n');

function shownJson(holder: string, value: unknown): string {
  const shown = (name: string, item: unknown) =>
    typeof item === 'string' ? shownValue(/^\d*$/.test(name) ? holder : name, item) : item;
  return JSON.stringify(value, shown) ?? String(value);
}

/** The host of an address that stands alone, and the address without a name, a password and a query. */
export function addressOf(text: string): { host: string; plain: string } | undefined {
  const url = /^\s*[a-z][a-z\d+.-]*:\/\/\S+\s*$/i.test(text) ? URL.parse(text) : null;
  if (!url?.host) return undefined;
  // Programs disagree on where the host ends then.
  if (text.includes('\\')) return { host: text.trim(), plain: text.trim() };
  return { host: url.host, plain: `${url.protocol}//${url.host}${url.pathname}`.replace(/\/$/, '') };
}

/** The same text for the same value, in whatever order its fields stand. */
export function contentOf(value: unknown): string {
  const plain = (_: string, item: unknown) => {
    if (isMapping(item))
      return Object.fromEntries(Object.entries(item).sort(([one], [other]) => (one < other ? -1 : 1)));
    return typeof item === 'bigint' || (typeof item === 'number' && !Number.isFinite(item)) ? `\0${item}` : item;
  };
  return JSON.stringify(value, plain) ?? '';
}
