/** Ways to tell of a value as things. */
import { MESSAGING_PLATFORM_CATALOG } from '../../../../shared/messaging/catalog.ts';
import { fieldsOf, textOf } from '../../../../shared/record.ts';
import { isMapping } from '../../../shared-files/index.ts';
import { lineOfSetting } from './lines.ts';
import { addressOf, contentOf, HIDDEN, shownFields, shownValue } from './secrets.ts';
import type { Thing } from './thing.ts';

export type Fields = Record<string, unknown>;

/** What a job, a task or a saved model keeps about itself. */
const UNSAID = /^(?:id|name|title|events|.*_at|.*At|.*_display|enabled|repeat|state|status)$/;

/** Nobody knows what it brings. */
export const unreadable = (name: string, content: string, detail?: string): Thing => ({
  line: 'unreadable',
  name,
  ...(detail && { detail }),
  id: `${name} unreadable ${detail ?? ''}`,
  content,
});

export const messengerOf = (id = '') => MESSAGING_PLATFORM_CATALOG.find((it) => it.id === id.toLowerCase())?.name;

/** A new agent without a messenger takes none away. */
const isOfMessenger = ([top = '']: readonly string[]) => top === 'platforms' || messengerOf(top) !== undefined;

/** The members of a list or of a mapping, each as one thing. What is neither is told all the same. */
export function* each(file: string, field: Fields, thing: (entry: unknown, name: string) => Thing): Generator<Thing> {
  const [name = '', held] = Object.entries(field)[0] ?? [];
  if (!Array.isArray(held) && !isMapping(held)) yield* others(file, held, [name]);
  else for (const [key, entry] of Object.entries(held)) yield thing(entry, key);
}

/** Every other value is a setting of its own, named by its path. */
export function* others(file: string, value: unknown, path: readonly string[] = []): Generator<Thing> {
  if (value === undefined) return;
  if (isMapping(value) && (path.length === 0 || Object.keys(value).length > 0)) {
    for (const [name, inner] of Object.entries(value)) yield* others(file, inner, [...path, name]);
    return;
  }
  const name = [...(file === 'config.yaml' ? [] : [file]), path.join('.')].join(' ').trim() || file;
  yield {
    ...said(lineOfSetting(path, value), name, value, path[0] === 'platforms' ? path[1] : undefined),
    id: `${file} setting ${JSON.stringify(path)}`,
    content: contentOf(value),
    ...(file === 'config.yaml' && !isOfMessenger(path) && { isMissed: 'always' }),
  };
}

/** A setting goes under its own name, or under that of the messenger or host that it is about. */
export function said(line: Thing['line'], name: string, value: unknown, messenger?: string) {
  const shown = shownValue(name, value);
  const host = addressOf(textOf(value))?.host;
  const about = { orders: messengerOf(messenger), addresses: host ?? messengerOf(messenger) }[line as string];
  if (about) return { line, name: about, detail: `${name}: ${shown}` };
  return { line, name, ...(shown !== HIDDEN && { detail: shown }) };
}

/** One member as one thing, known by its id. */
export function named(file: string, line: Thing['line'], field: string, entry: unknown): Thing {
  const { id, slug, [field]: title } = fieldsOf(entry);
  const key = id ?? slug ?? title ?? '';
  return item(file, line, textOf(title) || String(key), [line, key], entry);
}

/** An entry with its fields as the details; `key` tells it from the others of its file. */
export function item(file: string, line: Thing['line'], name: string, key: unknown[], entry: unknown): Thing {
  const detail = isMapping(entry) ? shownFields(entry, UNSAID) : '';
  return { line, name: name || file, detail, id: `${file} ${contentOf(key)}`, content: contentOf(entry) };
}

/** Wherever an address stands that requests may go to. Of the engine's names for one, the short ones may mean other things. */
export function* addressesIn(file: string, value: unknown): Generator<Thing> {
  for (const [name, inner] of Object.entries(Object(value)) as [string, unknown][]) {
    if (typeof inner === 'object') yield* addressesIn(file, inner);
    const found = typeof inner === 'string' ? addressOf(inner) : undefined;
    if (!found && !(inner && typeof inner === 'string' && /^(?:base_?url|endpoint)$/i.test(name))) continue;
    const { host, plain } = found ?? { host: String(inner), plain: String(inner) };
    yield {
      line: 'addresses',
      name: host,
      detail: plain,
      id: `${file} sends to ${inner}`,
      content: '',
      isMissed: 'never',
    };
  }
}
