/** The servers, providers, plugins and settings of `config.yaml`. */
import { fieldsOf, textOf } from '../../../../shared/record.ts';
import { isMapping } from '../../../shared-files/index.ts';
import { withoutComputers } from '../computer.ts';
import { each, type Fields, item, others } from './described.ts';
import { addressOf, shownFields, shownValue } from './secrets.ts';
import type { Thing } from './thing.ts';

/**
 * `others` compares with this very text: only for it does a setting's name leave out the file, and
 * only then can the setting be marked as missed.
 */
const FILE = 'config.yaml';

/**
 * The known sections come out of the document first, so that `others` names just what remains. A
 * section that is absent yields nothing, and one that is neither list nor mapping is told as a
 * plain setting.
 */
export function* thingsInConfig(document: Fields): Generator<Thing> {
  const { mcp_servers, custom_providers, providers, plugins, ...rest } = withoutComputers(document);
  const { enabled, ...ofPlugins } = fieldsOf(plugins);
  yield* each(FILE, { mcp_servers }, (server, name) => mcpServer(name, server));
  yield* each(FILE, { custom_providers }, (row) => provider(textOf(fieldsOf(row).name), row, 'custom_providers'));
  yield* each(FILE, { providers }, (row, name) => provider(name, row, 'providers'));
  yield* each(FILE, { 'plugins.enabled': enabled }, (name) =>
    item(FILE, 'programs', textOf(name), ['plugins.enabled', name], name),
  );
  // With nothing but `enabled` under `plugins`, the emptied mapping must not go on: `others` tells
  // an empty mapping below the top as a setting of its own.
  const hasMore = !isMapping(plugins) || Object.keys(ofPlugins).length > 0;
  yield* others(FILE, { ...rest, ...(hasMore && { plugins: isMapping(plugins) ? ofPlugins : plugins }) });
}

function mcpServer(name: string, entry: unknown): Thing {
  const { url, command, args, env, headers, ...others } = fieldsOf(entry);
  // A command outranks the URL: an entry with both stands under `programs` by its key, and the
  // address is just part of its detail.
  const host = !command && addressOf(textOf(url))?.host;
  // As in a terminal: variables can turn a harmless program into another, and may hand over keys.
  const words = [
    ...pairs(env, '='),
    ...wordsOf(command),
    ...wordsOf(args),
    shownValue('url', url ?? ''),
    ...pairs(headers, ': '),
  ];
  // Absent parts came in as empty words and drop out here: env `{ A: '1' }`, command `npx` and
  // args `['x']` give `A=1 npx x`.
  const detail = [words.filter((word) => word !== '').join(' '), shownFields(others)].filter(Boolean).join('\n');
  return {
    ...item(FILE, host ? 'addresses' : 'programs', host || name, ['mcp_servers', name], entry),
    detail: host ? `${name}: ${detail}` : detail,
  };
}

/** An engine may make words of whatever stands there. */
const wordsOf = (value: unknown): string[] =>
  (Array.isArray(value) ? value : [value ?? '']).map((word) =>
    typeof word === 'string' ? word : shownValue('', word),
  );

const pairs = (of: unknown, sign: string): string[] =>
  isMapping(of)
    ? Object.entries(of).map(([field, value]) => `${field}${sign}${shownValue(field, value)}`)
    : wordsOf(of);

function provider(name: string, row: unknown, list: string): Thing {
  const fields = fieldsOf(row);
  const place = ['base_url', 'url', 'api'].find((field) => textOf(fields[field])) ?? '';
  const address = textOf(fields[place]);
  // The address is blanked since `shownFields` skips empty values, and the detail already begins
  // with it. Models go unsaid, yet still count in the content, which covers the whole row.
  const said = shownFields({ ...fields, [place]: '' }, /^(?:name|models?)$/);
  return {
    ...item(FILE, 'addresses', addressOf(address)?.host ?? (address || name), [list, name.toLowerCase()], row),
    detail: [`${name}: ${shownValue('url', address)}`, said].filter(Boolean).join('\n'),
  };
}
