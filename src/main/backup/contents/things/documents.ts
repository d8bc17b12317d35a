/** What the files say of which each setting, server, job or contact is told on its own. */
import { isUtf8 } from 'node:buffer';
import { hash } from 'node:crypto';
import { MESSAGING_PLATFORM_CATALOG } from '../../../../shared/messaging/catalog.ts';
import { fieldsOf, listOf, textOf } from '../../../../shared/record.ts';
import { envStatements, parseEnv } from '../../../engine-files/index.ts';
import { isMapping, parseYaml } from '../../../shared-files/index.ts';
import { isComputersVariable, withoutComputers } from '../computer.ts';
import { BOX_RECORD, type DocumentName } from '../names.ts';
import { lineOfSetting, lineOfVariable } from './lines.ts';
import { addressOf, contentOf, HIDDEN, shownFields, shownValue } from './secrets.ts';
import type { Thing } from './thing.ts';

type Things = Generator<Thing>;
type Fields = Record<string, unknown>;

/** Of a document that is a list and no record. */
const ROWS = '';
/** What the engine notes of a job's runs. */
const RUNS = /^(?:next_run_at|last_.*|latest_execution)$/;
/** What a task or a saved model keeps about itself. */
const UNSAID = /^(?:id|name|title|events|.*_at|.*At|.*_display|enabled|repeat|state|status)$/;

const READERS: Record<Exclude<DocumentName, '.env'>, (fields: Fields) => Things> = {
  'config.yaml': settings,
  'models.json': savedModels,
  'auth.json': logins,
  'kanban.json': boards,
  'pairing.json': contacts,
  'cron/jobs.json': jobs,
  [BOX_RECORD]: box,
};

/** A file that can't be read is one thing: nobody knows what it brings. */
export function thingsInDocument(name: DocumentName, bytes: Buffer): Thing[] {
  try {
    const text = bytes.toString('utf8').replace(/^\uFEFF/, '');
    if (name === '.env') return [...variables(text)];
    if (!isUtf8(bytes)) throw new TypeError(name);
    const value = name.endsWith('.yaml') ? parseYaml(text, { repeatedKeys: true }).value : JSON.parse(text);
    const document = Array.isArray(value) ? { [ROWS]: value } : value;
    return [...(isMapping(document) ? READERS[name](document) : others(name, document))];
  } catch {
    return [unreadable(name, hash('sha256', bytes))];
  }
}

export const unreadable = (name: string, content: string, detail?: string): Thing => ({
  line: 'unreadable',
  name,
  ...(detail && { detail }),
  id: `${name} unreadable ${detail ?? ''}`,
  content,
});

function* variables(text: string): Things {
  const statements = envStatements(text);
  const filled = parseEnv(text, {});
  const written = new Map(statements.map(({ key = '', value }) => [key, value]));
  for (const [name, value] of Object.entries(filled)) {
    if (isComputersVariable(name)) continue;
    yield {
      ...said(lineOfVariable(name, value), name, value, name.split('_')[0]),
      id: `.env ${name}`,
      content: contentOf([written.get(name), value]),
    };
  }
  // The engine skips these, but others may not.
  const broken = statements.filter((statement) => statement.broken).map(({ source }) => source);
  if (broken.length > 0) yield unreadable('.env', broken.join(''));
}

/** A setting under its own name, or under that of the messenger or host that it is about. */
function said(line: Thing['line'], name: string, value: unknown, messenger?: string) {
  const shown = shownValue(name, value);
  const host = addressOf(textOf(value))?.host;
  const about = { orders: messengerOf(messenger), addresses: host ?? messengerOf(messenger) }[line as string];
  if (about) return { line, name: about, detail: `${name}: ${shown}` };
  return { line, name, ...(shown !== HIDDEN && { detail: shown }) };
}

const messengerOf = (id = '') => MESSAGING_PLATFORM_CATALOG.find((it) => it.id === id.toLowerCase())?.name;

function* settings(document: Fields): Things {
  const { mcp_servers, custom_providers, providers, plugins, ...rest } = withoutComputers(document);
  const { enabled, ...ofPlugins } = isMapping(plugins) ? plugins : { '': plugins };
  yield* each('config.yaml', { mcp_servers }, (server, name) => mcpServer(name, server));
  yield* each('config.yaml', { custom_providers }, (row) =>
    provider(textOf(fieldsOf(row).name), row, 'custom_providers'),
  );
  yield* each('config.yaml', { providers }, (row, name) => provider(name, row, 'providers'));
  yield* each('config.yaml', { 'plugins.enabled': enabled }, (name) =>
    item('config.yaml', 'programs', textOf(name), ['plugins.enabled', name], name),
  );
  yield* others('config.yaml', rest);
  if (Object.keys(ofPlugins).length > 0) yield* others('config.yaml', ofPlugins, ['plugins']);
}

function mcpServer(name: string, entry: unknown): Thing {
  const { url, command, args, env, headers, ...others } = fieldsOf(entry);
  const pairs = (of: unknown, sign: string) =>
    Object.entries(fieldsOf(of)).map(([field, value]) => `${field}${sign}${shownValue(field, value)}`);
  const host = !command && addressOf(textOf(url))?.host;
  // As in a terminal: variables can turn a harmless program into another, and may hand over keys.
  const words = [
    ...pairs(env, '='),
    textOf(command),
    ...listOf(args),
    shownValue('url', url ?? ''),
    ...pairs(headers, ': '),
  ];
  const detail = [words.filter((word) => word !== '').join(' '), shownFields(others)].filter(Boolean).join('\n');
  return {
    ...item('config.yaml', host ? 'addresses' : 'programs', host || name, ['mcp_servers', name], entry),
    detail: host ? `${name}: ${detail}` : detail,
  };
}

function provider(name: string, row: unknown, list: string): Thing {
  const { base_url, url, api, ...others } = fieldsOf(row);
  const address = [base_url, url, api].map(textOf).find(Boolean) ?? '';
  const said = shownFields(others, /^(?:name|models?)$/);
  return {
    ...item('config.yaml', 'addresses', addressOf(address)?.host ?? (address || name), [list, name.toLowerCase()], row),
    detail: [`${name}: ${shownValue('url', address)}`, said].filter(Boolean).join('\n'),
  };
}

function* savedModels({ [ROWS]: models, ...rest }: Fields): Things {
  yield* each('models.json', { [ROWS]: models }, (row) => {
    const { id, name, baseUrl, model, provider: from } = fieldsOf(row);
    const host = addressOf(textOf(baseUrl))?.host;
    const title = host ?? [name, model, id].map(textOf).find(Boolean) ?? '';
    return item('models.json', host ? 'addresses' : 'settings', title, [from, baseUrl, model], row);
  });
  yield* others('models.json', rest);
}

/** The sign-ins, by provider. */
function* logins(document: Fields): Things {
  for (const [part, held] of Object.entries(document)) {
    yield* each('auth.json', { [part]: held }, (login, name) => item('auth.json', 'keys', name, [part, name], login));
    yield* addressesIn('auth.json', held);
  }
}

function* boards({ tasks, boards: all, ...rest }: Fields): Things {
  yield* each('kanban.json', { tasks }, (task) => named('kanban.json', 'schedules', 'title', task));
  yield* each('kanban.json', { boards: all }, (board) => named('kanban.json', 'settings', 'name', board));
  yield* others('kanban.json', rest);
}

function* jobs({ jobs: all, ...rest }: Fields): Things {
  yield* each('cron/jobs.json', { jobs: all }, (job) => {
    if (!isMapping(job)) return named('cron/jobs.json', 'schedules', 'name', job);
    const { repeat, ...kept } = Object.fromEntries(Object.entries(job).filter(([name]) => !RUNS.test(name)));
    const { completed: _, ...planned } = fieldsOf(repeat);
    return named('cron/jobs.json', 'schedules', 'name', { ...kept, repeat: isMapping(repeat) ? planned : repeat });
  });
  yield* others('cron/jobs.json', rest);
}

function* contacts({ approved, pending, ...rest }: Fields): Things {
  for (const [state, list] of Object.entries({ approved, pending }))
    yield* each('pairing.json', { [state]: list }, (entry) => {
      const { platform, user_id: id, user_name: name } = fieldsOf(entry);
      const messenger = messengerOf(textOf(platform)) ?? String(platform);
      const who = item('pairing.json', 'orders', textOf(name) || String(id), [state, platform, id], entry);
      return { ...who, detail: `${messenger}: ${id}` };
    });
  yield* others('pairing.json', rest);
}

/** What an appliance owns in the agent's files, and where it is: whoever has this record follows it. */
function* box(record: Fields): Things {
  if (!record.activeBoxSerial && Object.values(record).every((part) => !part || part === 1 || contentOf(part) === '[]'))
    return;
  const address = textOf(record.boxAddress) || textOf(fieldsOf(record.remembered).address);
  const host = addressOf(address)?.host ?? (address || String(record.activeBoxSerial));
  yield { ...item(BOX_RECORD, 'addresses', host, ['box'], record), detail: String(record.activeBoxSerial) };
}

/** Wherever an address stands that requests may go to. Of the engine's names for one, the short ones may mean other things. */
export function* addressesIn(file: string, value: unknown): Things {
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

/** The members of a list or of a mapping, each as one thing. What is neither is told all the same. */
function* each(file: string, field: Fields, thing: (entry: unknown, name: string) => Thing): Things {
  const [name = '', held] = Object.entries(field)[0] ?? [];
  if (!Array.isArray(held) && !isMapping(held)) yield* others(file, held, [name]);
  else for (const [key, entry] of Object.entries(held)) yield thing(entry, key);
}

function named(file: string, line: Thing['line'], field: string, entry: unknown): Thing {
  const { id, slug, [field]: title } = fieldsOf(entry);
  const key = id ?? slug ?? title ?? '';
  return item(file, line, textOf(title) || String(key), [line, key], entry);
}

function item(file: string, line: Thing['line'], name: string, key: unknown[], entry: unknown): Thing {
  const detail = isMapping(entry) ? shownFields(entry, UNSAID) : '';
  return { line, name: name || file, detail, id: `${file} ${contentOf(key)}`, content: contentOf(entry) };
}

/** Every other value is a setting of its own, named by its path. */
function* others(file: string, value: unknown, path: readonly string[] = []): Things {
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
    ...(file === 'config.yaml' && { isMissed: 'always' }),
  };
}
