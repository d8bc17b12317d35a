/*
 * Serves the MCP servers of a profile on this machine in two ways. Listing, adding, removing and
 * switching work directly on `mcp_servers` in `config.yaml`, while testing, the catalog and
 * installing run the engine's own command and parse what it prints. Servers that the active box
 * owns are marked in the list, and `change` refuses to touch them. Nothing is cached between
 * calls, so each one sees the files as they are then.
 */
import { existsSync, statSync } from 'node:fs';
import { isMcpName, type McpServer, mcpRefusal } from '../../shared/engine/mcp.ts';
import { fieldsOf } from '../../shared/record.ts';
import { profileOwnership } from '../box-manifest/index.ts';
import { editConfig } from '../engine-files/index.ts';
import { assertProfileExists, enginePaths, profileHome, profilePaths } from '../profile-paths/index.ts';
import { inYamlFile, openYaml, settledBytes, type YamlSession } from '../shared-files/index.ts';
import { runMcpCommand } from './command.ts';
import { withArguments } from './command-line.ts';
import { connectionOf, entryOf, type McpConnection, serverOf } from './entries.ts';
import { parseCatalogOutput, parseTestOutput } from './output.ts';
import type { McpServers } from './servers.ts';

const SERVERS = 'mcp_servers';
const TEST_MS = 30_000;
const INSTALL_MS = 300_000;

/**
 * `statSync` throws for a missing path, hence the look before it; a folder doesn't count.
 */
const isFile = (path: string) => existsSync(path) && statSync(path).isFile();

/** The servers that the active box owns. */
function boxMcpKeys(profile: string): Set<string> {
  const { mcpServers, activeBoxSerial } = profileOwnership(enginePaths.OSTREL_HOME, profileHome(profile));
  if (!Array.isArray(mcpServers)) throw new Error('manifest-invalid');
  // Without an active box nothing is owned, even if the manifest still lists servers of an earlier
  // serial number.
  const owned = mcpServers.filter((owner) => activeBoxSerial && owner?.boxSerialNumber === activeBoxSerial);
  // A malformed key among the owned ones stops the caller: skipping it would make a box's server
  // look editable.
  if (owned.some(({ key }) => typeof key !== 'string' || key === '')) throw new Error('manifest-invalid');
  return new Set(owned.map(({ key }) => key));
}

/** Throws for a file that can't be read: it must not look like one without servers. */
export function listLocalMcpServers(profile: string): McpServer[] {
  const { configFile } = profilePaths(profile);
  const entries = inYamlFile(configFile, () => openYaml(settledBytes(configFile)?.toString() ?? '').get(SERVERS));
  const owned = boxMcpKeys(profile);
  return Object.entries(fieldsOf(entries)).map(([name, entry]) => ({
    ...serverOf(name, entry),
    ...(owned.has(name) && { boxReadOnly: true }),
  }));
}

/** False when the name is taken. */
export function addLocalMcpServer(profile: string, name: string, connection: McpConnection): boolean {
  assertProfileExists(profile);
  // The look and the write happen in the same edit, and a taken name leaves the config as it was.
  // The path is an array, so a dot in the name doesn't split it.
  const add = (config: YamlSession) => {
    if (config.get([SERVERS, name]) === undefined) config.set([SERVERS, name], entryOf(connection));
  };
  return editConfig(profile, add, { create: true });
}

export function localMcpServers(profile: string): McpServers {
  // Ownership is checked before the file is opened for editing. Whether the entry exists is
  // learned inside the edit and reported after it, so an unknown name changes nothing and then
  // throws `mcp-not-found`. Without that look, `setEnabled` would create an entry that holds
  // nothing but `enabled`.
  function change(name: string, edit: (config: YamlSession) => void): void {
    if (boxMcpKeys(profile).has(name)) throw mcpRefusal('mcp-read-only');
    let isThere = false;
    editConfig(profile, (config) => {
      isThere = config.get([SERVERS, name]) !== undefined;
      if (isThere) edit(config);
    });
    if (!isThere) throw mcpRefusal('mcp-not-found');
  }

  // The name becomes an argument of a command, so its form is checked first. `catalog` passes no
  // name and calls `runMcpCommand` directly.
  function run(action: string, name: string, timeoutMs: number) {
    if (!isMcpName(name)) throw mcpRefusal('mcp-invalid-name');
    return runMcpCommand(profile, [action, name], timeoutMs);
  }

  return {
    identity: profileHome(profile),
    list: async () => listLocalMcpServers(profile),
    async add(input) {
      // `isFile` may be asked here because the program will run on this machine; it helps to tell
      // a path with blanks from a program with arguments.
      if (!addLocalMcpServer(profile, input.name, connectionOf(withArguments(input, isFile))))
        throw mcpRefusal('mcp-exists');
    },
    // `change` throws synchronously; the `async` wrapper turns that into the rejection that
    // callers expect.
    remove: async (name) => change(name, (config) => config.remove([SERVERS, name])),
    setEnabled: async (name, enabled) =>
      change(name, (config) => {
        config.set([SERVERS, name, 'enabled'], enabled);
        // The engine also obeys this spelling, which would keep the server off.
        if (enabled && config.get([SERVERS, name, 'disabled']) === true) config.remove([SERVERS, name, 'disabled']);
      }),
    test: async (name) => ({ tools: parseTestOutput((await run('test', name, TEST_MS)).stdout) }),
    async catalog() {
      const { stdout, stderr } = await runMcpCommand(profile, ['catalog'], TEST_MS);
      // Whatever the command wrote to stderr is handed on as a single diagnostic, next to the
      // entries and not instead of them.
      return { entries: parseCatalogOutput(stdout), diagnostics: stderr ? [stderr] : [] };
    },
    async install(name) {
      await run('install', name, INSTALL_MS);
      return {};
    },
  };
}
