/** Between a server's entry in `config.yaml` and what the page knows of it. */
import type { McpServer, McpServerInput } from '../../shared/engine/mcp.ts';
import { fieldsOf, listOf } from '../../shared/record.ts';
import { maskSecrets } from '../log/index.ts';
import { isMapping } from '../shared-files/index.ts';

const namesIn = (value: unknown): string[] =>
  Array.isArray(value) ? value.map(String) : isMapping(value) ? Object.keys(value) : [];

/** An entry of the file, or a record of an engine elsewhere: both have the same fields. */
export function serverOf(name: string, entry: unknown): McpServer {
  const { url, command, args, env, headers, enabled, disabled } = fieldsOf(entry);
  const words = [command ?? '', ...listOf(args)];
  return {
    name,
    transport: url ? 'http' : command ? 'stdio' : 'unknown',
    detail: url ? withoutCredentials(String(url)) : maskSecrets(words.join(' ').trim()),
    envNames: namesIn(env),
    headerNames: namesIn(headers),
    enabled: enabled !== false && disabled !== true,
  };
}

/** Hosted servers often take their key in the query. */
const withoutCredentials = (url: string) => url.replace(/\/\/[^/]*@/, '//').replace(/\?.*/s, '?…');

export interface McpConnection {
  url?: string;
  transport?: string;
  headers?: Record<string, string>;
  command?: string;
  args?: string[];
  env?: Record<string, string>;
}

/** The entry of a new server, without anything that is empty. */
export function entryOf({ url, transport, headers = {}, command, args = [], env = {} }: McpConnection) {
  const connection = url
    ? { url, ...(transport === 'sse' && { transport }), ...(Object.keys(headers).length > 0 && { headers }) }
    : { command, ...(args.length > 0 && { args }), ...(Object.keys(env).length > 0 && { env }) };
  return { ...connection, enabled: true };
}

export const connectionOf = ({ type, url, auth, command, args, env }: McpServerInput): McpConnection =>
  type === 'http' ? { url, headers: auth ? { Authorization: auth } : {} } : { command, args, env };
