/** Finds what a backup would run or send to, and the agents don't have yet. */
import { hash } from 'node:crypto';
import { type ImportQuestion, NEWCOMER_KINDS, type Newcomer } from '../../../shared/engine/backup.ts';
import { isSteeringVariable } from '../../../shared/engine/steering-variables.ts';
import { fieldsOf, isRecord, listOf, textOf, textsOf } from '../../../shared/record.ts';
import { parseEnv } from '../../engine-files/index.ts';
import { maskSecrets } from '../../log/index.ts';
import { parseYaml, valueAt } from '../../shared-files/index.ts';
import type { ProfileSettings, TellingFile } from './settings.ts';

/** `key` tells whether two profiles have the very same one; it may hold secrets, and is never shown. */
type Thing = Pick<Newcomer, 'kind' | 'text'> & { key: string };

/** Every profile has one, and it opens nothing but the profile's own servers. */
const OWN_KEY = 'API_SERVER_KEY';

export function newcomersOf(
  agents: readonly { profile: string; archived: ProfileSettings; present: ProfileSettings }[],
): ImportQuestion['newcomers'] {
  const found = new Map<string, Newcomer>();
  for (const { profile, archived, present } of agents) {
    const known = new Set(thingsIn(present).map(({ kind, key }) => kind + key));
    for (const { kind, text, key } of thingsIn(archived)) {
      if (known.has(kind + key)) continue;
      const newcomer = found.get(kind + text) ?? { kind, text, agents: [] };
      if (!newcomer.agents.includes(profile)) newcomer.agents.push(profile);
      found.set(kind + text, newcomer);
    }
  }
  return NEWCOMER_KINDS.flatMap((kind) => [...found.values()].filter((newcomer) => newcomer.kind === kind));
}

function thingsIn({ files, plugins }: ProfileSettings): Thing[] {
  const things: Thing[] = [];
  const note = (kind: Thing['kind'], text: string, key = text) =>
    void things.push({ kind, text: maskSecrets(text), key });

  /** Also notes the addresses in it. */
  function documentIn(name: TellingFile): unknown {
    const bytes = files[name];
    if (bytes === undefined) return undefined;
    try {
      if (bytes === null) throw new RangeError(name);
      const text = bytes.toString('utf8').replace(/^\uFEFF/, '');
      const value = name.endsWith('.yaml') ? parseYaml(text, { repeatedKeys: true }).value : JSON.parse(text);
      // An MCP server is named with its address.
      for (const address of addressesIn(isRecord(value) ? { ...value, mcp_servers: undefined } : value))
        note('address', address);
      return value;
    } catch {
      note('unread', name, bytes ? hash('sha256', bytes) : name);
      return undefined;
    }
  }

  const config = documentIn('config.yaml');
  for (const name of ['models.json', 'auth.json'] as const) documentIn(name);
  for (const { script } of listOf(fieldsOf(documentIn('cron/jobs.json')).jobs).map(fieldsOf))
    if (textOf(script)) note('command', textOf(script));
  for (const entry of listOf(fieldsOf(documentIn('pairing.json')).approved)) {
    const { platform, user_id: id, user_name: name } = fieldsOf(entry);
    note('contact', `${platform}: ${textOf(name)} (${id})`, `${platform} ${id}`);
  }
  const command = valueAt(config, ['secrets', 'command']);
  if (command) note('command', listOf(command).map(String).join(' ') || String(command));
  const proxy = textOf(valueAt(config, ['network', 'http_proxy']));
  if (proxy) note('address', plainAddress(proxy));
  for (const [name, entry] of Object.entries(fieldsOf(valueAt(config, ['mcp_servers']))))
    note('server', `${name}: ${serverText(fieldsOf(entry))}`, JSON.stringify([name, entry]));
  for (const [name, digest] of Object.entries(plugins)) note('plugin', name, `${name}/${digest}`);
  for (const name of textsOf(valueAt(config, ['plugins', 'enabled']))) note('plugin', name);
  for (const [name, value] of Object.entries(parseEnv(files['.env']?.toString('utf8') ?? '')))
    if (name !== OWN_KEY && isSteeringVariable(name)) note('variable', name, `${name}=${value}`);
  return things;
}

/** As in a terminal: variables can turn a harmless program into another, and may hand over keys. */
function serverText({ url, command, args, env, headers }: Record<string, unknown>): string {
  const pairs = (fields: unknown, sign: string) =>
    Object.entries(fieldsOf(fields)).map(([name, value]) => `${name}${sign}${value}`);
  return [...pairs(env, '='), textOf(url) || textOf(command), ...listOf(args), ...pairs(headers, ': ')].join(' ');
}

/** Of the engine's names for a provider's address, the short ones may mean other things too. */
function addressesIn(value: unknown): string[] {
  if (typeof value !== 'object' || value === null) return [];
  return Object.entries(value).flatMap(([name, item]) => {
    const text = textOf(item);
    const isAddress = /^base_?url$/i.test(name)
      ? text
      : /^(?:url|api)$/i.test(name) && /^\s*(?:https?:|\$)/i.test(text);
    return isAddress ? [plainAddress(text)] : addressesIn(item);
  });
}

/** Without a name and a password, which may stand in it. */
function plainAddress(text: string): string {
  const url = URL.parse(text);
  return url?.host ? `${url.protocol}//${url.host}${url.pathname}`.replace(/\/$/, '') : text;
}
