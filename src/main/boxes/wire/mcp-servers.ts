import { isRecord } from '../../../shared/record.ts';
import { check, isCount, isFilled, isHttpUrl, isSafeKey, isSha256 } from './fields.ts';
import { type OddEntry, readEach } from './odd-entries.ts';

/** The only command that a box may name. It stands for the engine's own Python. */
export const ENGINE_PYTHON = 'quorvel-python';

export interface BoxMcpPackage {
  version: string;
  sha256: string;
  bytes: number;
  url: string;
}

interface NamedServer {
  name: string;
  displayName: string;
  /** The variables whose values the box gives out apart from its hello. */
  secretEnv: string[];
}

export interface LocalMcpServer extends NamedServer {
  type: 'local';
  command: string;
  args: string[];
  /** Modules that the engine's Python must have. */
  requires: string[];
  env: Record<string, string>;
  package: BoxMcpPackage;
}

export type BoxMcpServer =
  LocalMcpServer | (NamedServer & { type: 'remote'; url: string; headers: Record<string, string> });

/** The usable ones of a hello's `mcpServers`, in the box's order. Throws where it is no list. */
export const parseMcp = (raw: unknown): BoxMcpServer[] => readServers(raw).usable;

/** The others: of a type that is new, or with a wrong field. */
export const oddServers = (raw: unknown): OddEntry[] => readServers(raw).odd;

function readServers(raw: unknown) {
  check(Array.isArray(raw), '无效 MCP 清单');
  return readEach(raw, 'name', (entry) => parseServer(record(entry)));
}

function parseServer(entry: Record<string, unknown>): BoxMcpServer {
  const name = key(entry.name);
  const displayName = entry.displayName === undefined ? name : text(entry.displayName);
  const named = { name, displayName, secretEnv: entry.secretEnv === undefined ? [] : texts(entry.secretEnv) };
  if (entry.type === 'local') return localServer(named, entry);
  check(entry.type === undefined || entry.type === 'remote', '未知 MCP 类型');
  const url = text(entry.url);
  check(isHttpUrl(url), '无效地址');
  return { ...named, type: 'remote', url, headers: variables(entry.headers ?? {}) };
}

/** The values of a secrets reply that belongs to this revision. It may hold more than these variables. */
export function parseMcpSecrets(raw: unknown, revision: string, wanted: readonly string[]): Record<string, string> {
  check(isRecord(raw) && raw.revision === revision && isRecord(raw.values), 'mcp-config-failed');
  const { values } = raw;
  return Object.fromEntries(
    wanted.map((variable) => {
      const value = Object.hasOwn(values, variable) ? values[variable] : undefined;
      check(typeof value === 'string', 'mcp-config-failed');
      return [variable, value];
    }),
  );
}

function localServer(named: NamedServer, entry: Record<string, unknown>): LocalMcpServer {
  const { version, sha256, bytes, url } = record(entry.package);
  check(isSha256(text(sha256)) && isCount(bytes), '无效 MCP 包');
  return {
    ...named,
    type: 'local',
    command: text(entry.command),
    args: texts(entry.args),
    requires: texts(entry.requires),
    env: variables(entry.env ?? {}),
    package: { version: text(version), sha256: text(sha256), bytes, url: text(url) },
  };
}

function record(value: unknown): Record<string, unknown> {
  check(isRecord(value), '无效对象');
  return value;
}

function text(value: unknown): string {
  check(isFilled(value), '无效字符串');
  return value;
}

function key(value: unknown): string {
  const name = text(value);
  check(isSafeKey(name), '无效配置键');
  return name;
}

function texts(value: unknown): string[] {
  check(Array.isArray(value), '无效列表');
  return value.map(text);
}

function variables(value: unknown): Record<string, string> {
  const checked: Record<string, string> = {};
  for (const [name, content] of Object.entries(record(value))) {
    key(name);
    check(typeof content === 'string', '无效变量');
    checked[name] = content;
  }
  return checked;
}
