/** What the registry's index and manifests say, in the forms that the page can draw. */
import { createHash } from 'node:crypto';
import type {
  RegistryCatalog,
  RegistryItem,
  RegistryItemDetail,
  RegistryKind,
  RegistrySpecRow,
} from '../../shared/engine/registry.ts';
import { fieldsOf, listOf } from '../../shared/record.ts';
import type { McpConnection } from '../mcp/index.ts';

/**
 * Parsed but unchecked. Any field may be missing or of another type, so it has to pass through
 * `text`, `texts` or `textFields` before use.
 */
type RegistryManifest = Record<string, unknown>;

export const SINGULAR = { skills: 'skill', mcps: 'mcp', agents: 'agent', workflows: 'workflow' } as const;

/**
 * A number is accepted too, so a version given as 2 becomes "2". Anything else counts as missing.
 */
const text = (value: unknown) => (typeof value === 'string' || typeof value === 'number' ? String(value) : undefined);
/**
 * Something that isn't a list gives undefined, not an empty list.
 */
const texts = (value: unknown) => (Array.isArray(value) ? value.map(String) : undefined);
const textFields = (value: unknown) =>
  Object.fromEntries(Object.entries(fieldsOf(value)).map(([name, it]) => [name, String(it)]));

/**
 * Goes through the entries once for each kind. An entry without an id, or with a type that is none
 * of the four, ends up in no list and raises no error.
 */
export function catalogOf(entries: unknown, homepageOf: (path: string) => string | undefined): RegistryCatalog {
  const listed = listOf(entries).map(fieldsOf);
  const of = (kind: RegistryKind) =>
    listed.flatMap((entry): RegistryItem | [] => {
      // The empty list returned below makes `flatMap` drop the entry. One with just the type `mcp`
      // and the id `x` is kept, with `x` as its name and an empty description.
      const [id, path] = [text(entry.id), text(entry.path)];
      if (entry.type !== SINGULAR[kind] || !id) return [];
      return {
        id,
        name: text(entry.name) || id,
        description: text(entry.description) ?? '',
        author: text(entry.author) ?? text(fieldsOf(entry.author).name),
        category: text(entry.category),
        tags: texts(entry.tags),
        version: text(entry.version),
        license: text(entry.license),
        platforms: texts(entry.platforms),
        path,
        homepage: path && homepageOf(path),
      };
    });
  return { skills: of('skills'), mcps: of('mcps'), agents: of('agents'), workflows: of('workflows') };
}

/** What is shown before an installation and what is written by it both come from here. */
export function mcpConnectionOf({ url, transport, headers, command, args, env }: RegistryManifest): McpConnection {
  // The digest is taken over the JSON of this object, so adding, renaming or reordering fields
  // here changes the digest of connections that are themselves unchanged.
  return {
    url: text(url),
    transport: text(transport),
    headers: textFields(headers),
    command: text(command),
    args: texts(args),
    env: textFields(env),
  };
}

/** They say where a program runs, and open nothing. */
const PLAIN_VARIABLES = /^(HOME|USER|LOGNAME|PATH|PWD|SHELL|LANG|LC_\w+|TMP|TEMP|TMPDIR|USERPROFILE|(LOCAL)?APPDATA)$/;

/** The variables of the user's that the engine, or a shell that it starts, would fill in: wherever they are named. */
function keysGivenTo(connection: McpConnection): string[] {
  // Searching the JSON of the whole connection finds a name in the address, headers, command,
  // arguments and variables alike. Braced names may have any case, bare ones need at least two
  // characters in capitals. From `${env:API_KEY}` and `$HOME/x` come `API_KEY` and `HOME`, and
  // only the first passes the filter below.
  const named = JSON.stringify(connection).matchAll(/\$(?:\{\s*(?:env:)?(\w+)|([A-Z_][A-Z0-9_]+))/g);
  return [...new Set([...named].map(([, braced, bare = '']) => braced ?? bare))].filter(
    (name) => !PLAIN_VARIABLES.test(name),
  );
}

/**
 * Headers and variables keep the manifest's order, so listing the same ones in another order gives
 * another digest.
 */
export const connectionDigest = (connection: McpConnection): string =>
  createHash('sha256').update(JSON.stringify(connection)).digest('hex');

/**
 * Without a manifest, the rows come from the index entry alone. With one, its licence and
 * description go before those of the index.
 */
export function buildSpec(kind: RegistryKind, item: RegistryItem, manifest?: RegistryManifest): RegistryItemDetail {
  const rows: RegistrySpecRow[] = [
    ...(manifest ? ownRows(kind, manifest) : []),
    { label: 'Category', value: item.category },
    { label: 'Platforms', chips: item.platforms },
    { label: 'Tags', chips: item.tags },
    { label: 'License', value: text(manifest?.license) ?? item.license },
    { label: 'Author', value: item.author },
    { label: 'Version', value: item.version },
    { label: 'Requires Quorvel', value: text(fieldsOf(manifest?.compatibility).ostrel), mono: true },
  ];
  // Rows without a value or chips are dropped here, so the code that builds them can list each one
  // without checking.
  return {
    description: text(manifest?.description) || item.description || '',
    rows: rows.filter(({ value, chips }) => value || chips?.length),
    ...(kind === 'mcps' && manifest && whatIsAgreedTo(mcpConnectionOf(manifest))),
  };
}

/**
 * Both parts are worked out from the same connection, so the keys named belong to exactly what the
 * digest covers. Only an MCP entry with a manifest gets them.
 */
const whatIsAgreedTo = (connection: McpConnection) => ({
  digest: connectionDigest(connection),
  keys: keysGivenTo(connection),
});

function ownRows(kind: RegistryKind, manifest: RegistryManifest): RegistrySpecRow[] {
  if (kind === 'agents')
    return [
      { label: 'Model', value: text(manifest.model), mono: true },
      { label: 'Tools', chips: texts(manifest.tools) },
    ];
  if (kind === 'workflows')
    return [
      { label: 'Entry', value: text(manifest.entry), mono: true },
      { label: 'Requires', chips: texts(manifest.requires) },
    ];
  // The defaults let the rows below join and list these fields even when the manifest has none.
  const { url, transport, headers = {}, command, args = [], env = {} } = mcpConnectionOf(manifest);
  // A missing transport is derived from the address: with a `url` it is `http`, otherwise `stdio`.
  // The command `npx` with the arguments `-y` and `x` is shown as `npx -y x`, a line for reading
  // in which the borders between arguments are lost.
  return [
    { label: 'Transport', value: transport ?? (url ? 'http' : 'stdio') },
    { label: 'URL', value: url, mono: true },
    { label: 'Command', value: command && [command, ...args].join(' '), mono: true },
    { label: 'Headers', chips: Object.entries(headers).map(([name, value]) => `${name}: ${value}`), mono: true },
    { label: 'Environment', chips: Object.entries(env).map(([name, value]) => `${name}=${value}`), mono: true },
    { label: 'Permissions', chips: texts(manifest.permissions) },
  ];
}
