/*
 * Carries out the operations on MCP servers by requests to the engine of another machine. They all
 * go through `mcpApi`, which asks for the way there, sends the request and turns a failure into a
 * thrown error. Replies are read field by field through `fieldsOf`, `textOf` and `records`, since
 * another machine's JSON has no type to rely on. Nothing is kept between calls.
 */
import { type McpCatalogEntry, type McpRefusal, mcpRefusal } from '../../shared/engine/mcp.ts';
import { fieldsOf, listOf, textOf } from '../../shared/record.ts';
import { type RemoteRequestConfig, RemoteRequestError, remoteRequestJson } from '../remote/index.ts';
import { digest } from '../shared-files/index.ts';
import { withArguments } from './command-line.ts';
import { serverOf } from './entries.ts';
import type { McpServers } from './servers.ts';

/** The engine there takes up to 30 s for a test. */
const PATIENCE_MS = 40_000;

const records = (value: unknown) => listOf(value).map(fieldsOf);

/**
 * The servers of a profile on another machine, through its engine's routes. `place` tells it from every other profile.
 * The way there is asked for each request: a tunnel may have been lost meanwhile.
 */
export function remoteMcpServers(
  place: object,
  reach: () => RemoteRequestConfig | Promise<RemoteRequestConfig>,
): McpServers {
  type Method = 'GET' | 'POST' | 'PUT' | 'DELETE';
  /** `lacking` is the code for an engine that doesn't have the route. */
  async function mcpApi(method: Method, path: string, body?: unknown, lacking?: McpRefusal) {
    try {
      // `reach` is awaited inside the `try`, so a way that can't be opened fails like the request
      // itself.
      const reply = fieldsOf(
        await remoteRequestJson(await reach(), `/api/mcp/${path}`, { method, body, timeoutMs: PATIENCE_MS }),
      );
      // An engine may answer a request and still report failure in the body. This plain error
      // passes through the `catch` unchanged, because it is no `RemoteRequestError`.
      if (reply.ok === false) throw new Error(textOf(reply.error));
      return reply;
    } catch (error) {
      // Only a missing route becomes the `lacking` code, and only where the caller named one;
      // other errors keep their own message.
      throw lacking && error instanceof RemoteRequestError && error.routeAbsent ? mcpRefusal(lacking) : error;
    }
  }
  // A name may hold signs that mean something in a path: `a/b` must go out as `a%2Fb`, or it would
  // address another route.
  const server = (name: string) => `servers/${encodeURIComponent(name)}`;

  // The digest is taken over the JSON text, so the same place must be given with its fields in the
  // same order to count as the same.
  return {
    identity: digest(JSON.stringify(place)),
    list: async () =>
      records((await mcpApi('GET', 'servers')).servers).map((entry) => serverOf(textOf(entry.name), entry)),
    async add(input) {
      // No file test is passed: the program lies on the other machine, and this disk can't tell
      // where its path ends.
      const { name, type, url, command, args = [], env = {}, auth } = withArguments(input);
      // Either `url` or `command` is sent, never both, even if the input carries both.
      await mcpApi('POST', 'servers', { name, ...(type === 'http' ? { url } : { command }), args, env, auth });
    },
    // `void` drops the engine's reply, since the interface promises no value here.
    remove: async (name) => void (await mcpApi('DELETE', server(name))),
    setEnabled: async (name, enabled) => void (await mcpApi('PUT', `${server(name)}/enabled`, { enabled })),
    async test(name) {
      const { tools } = await mcpApi('POST', `${server(name)}/test`, undefined, 'mcp-no-test');
      return {
        tools: records(tools).map((tool) => ({ name: textOf(tool.name), description: textOf(tool.description) })),
      };
    },
    async catalog() {
      const { entries, diagnostics } = await mcpApi('GET', 'catalog', undefined, 'mcp-no-catalog');
      return {
        entries: records(entries).map(catalogEntryOf),
        diagnostics: [diagnostics].flat().map(textOf).filter(Boolean),
      };
    },
    async install(name, env) {
      // The server is to be enabled along with the install. `background` and `action` end up
      // beside `success` in the result that `scopedMcp` builds.
      const reply = await mcpApi('POST', 'catalog/install', { name, env, enable: true }, 'mcp-no-install');
      return { background: Boolean(reply.background), action: textOf(reply.action) };
    },
  };
}

/**
 * Fills gaps in a catalog entry with fixed values: an unfamiliar transport becomes `unknown`, an
 * empty authentication type `none`. A variable counts as required unless the engine says `false`,
 * so a missing field makes the user see one prompt too many and not one too few.
 */
function catalogEntryOf(entry: Record<string, unknown>): McpCatalogEntry {
  const { transport } = entry;
  return {
    name: textOf(entry.name),
    description: textOf(entry.description),
    source: textOf(entry.source),
    transport: transport === 'stdio' || transport === 'http' ? transport : 'unknown',
    authType: textOf(entry.auth_type) || 'none',
    requiredEnv: records(entry.required_env).map(({ name, prompt, required }) => ({
      name: textOf(name),
      prompt: textOf(prompt),
      required: required !== false,
    })),
    needsInstall: Boolean(entry.needs_install),
    installed: Boolean(entry.installed),
    enabled: Boolean(entry.enabled),
  };
}
