/*
 * Installs one item of the registry for a profile. The id is looked up in a freshly read index,
 * and the entry found there goes one of three ways: a server into the configuration, an agent into
 * a new profile, a skill or workflow into a folder. Each way downloads first, then calls
 * `stillWanted`, and only then writes to the final place, so a context that changed during the
 * download stops it. The helpers throw, and `installRegistryItem` turns that into a result.
 */
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { moveWhenFree } from '../../platform/files/index.ts';
import { MCP_SCOPE_CHANGED } from '../../shared/engine/mcp.ts';
import {
  MCP_ENTRY_CHANGED,
  REGISTRY_KINDS,
  type RegistryInstallResult,
  type RegistryItem,
  type RegistryKind,
  type RegistrySelection,
} from '../../shared/engine/registry.ts';
import { writeSoul } from '../engine-files/index.ts';
import { addLocalMcpServer } from '../mcp/index.ts';
import { assertProfileExists, enginePaths, profileHome, profileKey } from '../profile-paths/index.ts';
import { createProfile } from '../profiles/index.ts';
import { connectionDigest, mcpConnectionOf, SINGULAR } from './describe.ts';
import { checkedPath, checkedTarget } from './paths.ts';
import type { RegistryReading } from './reading.ts';
import type { RegistrySource } from './source.ts';

/**
 * Compared before the first file is fetched: a folder of 1001 files fails without any download.
 */
const MOST_FILES = 1000;

type Found = RegistryItem & { path: string };

/** Installs an item into the engine's home on this machine. Only its id is taken from the caller. Never rejects. */
export function createRegistryInstaller(source: RegistrySource, { fetchRegistry, listFolderFiles }: RegistryReading) {
  async function lookUp(kind: RegistryKind, id: unknown): Promise<Found> {
    // The types don't bind what the page sends, so both values are checked at run time. An id has
    // 1 to 64 characters without dots or slashes, and can serve as a folder's name as it is.
    if (!REGISTRY_KINDS.includes(kind) || typeof id !== 'string' || !/^[a-z0-9_][a-z0-9_-]{0,63}$/.test(id))
      throw new Error('Invalid registry selection');
    const catalog = await fetchRegistry(true);
    // `fetchRegistry` reports a failure in `error` beside empty lists. Without this line it would
    // look like an unknown id.
    if (catalog.error) throw new Error('Registry lookup failed');
    // A second entry with the same id makes the choice ambiguous, and neither is taken.
    const [item, twin] = catalog[kind].filter((one) => one.id === id);
    if (!item || twin) throw new Error('Registry selection not found or ambiguous');
    const path = checkedPath(item.path);
    const [first, ...below] = path.split('/');
    // For the skill `short-mail`, `skills/short-mail` passes and `agents/editor` doesn't. A path
    // of one segment leaves `below` empty and fails too.
    const belongs = (first === kind || first === SINGULAR[kind]) && below.at(-1) === id;
    if (!belongs || (kind === 'agents' && id === 'default'))
      throw new Error('Registry path does not belong to selection');
    // The category becomes a folder of a skill's target, so it must keep the same rules as a path.
    if (item.category !== undefined) checkedPath(item.category);
    return { ...item, path };
  }

  /** Whole or not at all, and only where nothing is: what lies there may be the user's own. */
  async function downloadFolder(folder: string, profile: string, place: string[], stillWanted: () => void) {
    const target = join(profileHome(profile), ...place);
    // Called before the download to fail early, and again after it, since a folder or a link may
    // have appeared there meanwhile.
    const assertFree = () => {
      if (existsSync(checkedTarget(enginePaths.OSTREL_HOME, target))) throw new Error('Already installed');
    };
    assertFree();
    const files = (await listFolderFiles(folder)).map(checkedPath);
    if (files.length === 0) throw new Error('No files found for this entry');
    if (files.length > MOST_FILES) throw new Error('Registry download failed');
    // Files gather under a name of their own in the profile's home, so half a download is never
    // seen at the target.
    const unfinished = await mkdtemp(join(profileHome(profile), '.quorvel-registry-'));
    try {
      for (const file of files) {
        // `skills/short-mail/pictures/a.png` leaves `/pictures/a.png`, which `join` puts below the
        // temporary folder.
        const copy = join(unfinished, file.slice(folder.length));
        const bytes = await source.requiredFile(file);
        await mkdir(dirname(copy), { recursive: true });
        await writeFile(copy, bytes, { flush: true });
      }
      stillWanted();
      assertFree();
      await mkdir(dirname(target), { recursive: true });
      await moveWhenFree(unfinished, target);
    } finally {
      // Runs after a failure as well. Once the move has taken the folder away, `force` keeps this
      // from failing.
      await rm(unfinished, { recursive: true, force: true });
    }
  }

  async function installMcp({ id, path }: Found, shown: string | undefined, profile: string, stillWanted: () => void) {
    const connection = mcpConnectionOf((await source.fetchManifest(path)) ?? {});
    // Nothing is awaited from here on, so the scope can't change between this check and the write.
    stillWanted();
    if (!connection.url && !connection.command) throw new Error('MCP manifest has no connection config');
    // The digest is taken of the connection just downloaded. A caller that sends none skips the
    // comparison.
    if (shown !== undefined && shown !== connectionDigest(connection)) throw new Error(MCP_ENTRY_CHANGED);
    if (!addLocalMcpServer(profile, id, connection)) throw new Error('Already configured');
  }

  async function installAgent({ id, path }: Found, stillWanted: () => void) {
    const manifest = await source.fetchManifest(path);
    if (!manifest) throw new Error('Agent manifest download failed');
    // The manifest names the file, so the name is checked like any path of the registry.
    const persona = String(await source.requiredFile(`${path}/${checkedPath(manifest.entry ?? 'AGENT.md')}`));
    if (persona.trim() === '') throw new Error('Agent persona is empty');
    stillWanted();
    // Comes before the profile is created: a link on the way throws while there is nothing yet to
    // undo.
    const home = checkedTarget(enginePaths.OSTREL_HOME, profileHome(id));
    const created = await createProfile(id, 'default'); // refuses a name that is taken, so the folder is ours to remove
    if (!created.success) throw new Error(created.error);
    if (writeSoul(persona, id)) return;
    await rm(home, { recursive: true }).catch((cause) => {
      throw new Error('Persona write failed; new profile cleanup failed', { cause });
    });
    throw new Error('Failed to write agent persona (SOUL.md); new profile removed');
  }

  return async function installRegistryItem(
    kind: RegistryKind,
    selection: RegistrySelection,
    asked: string | undefined,
    current: () => boolean,
  ): Promise<RegistryInstallResult> {
    const stillWanted = () => {
      if (!current()) throw new Error(kind === 'mcps' ? MCP_SCOPE_CHANGED : 'root-locked');
    };
    try {
      const profile = profileKey(asked);
      assertProfileExists(profile);
      const item = await lookUp(kind, selection?.id);
      // A skill without a category lands in `skills/uncategorized/<id>`; a workflow's category
      // plays no part in its target.
      const { id, path, category = 'uncategorized' } = item;
      if (kind === 'mcps') await installMcp(item, selection.digest, profile, stillWanted);
      else if (kind === 'agents') await installAgent(item, stillWanted);
      else await downloadFolder(path, profile, kind === 'skills' ? [kind, category, id] : [kind, id], stillWanted);
      return { success: true };
    } catch (error) {
      return { success: false, error: (error as Error).message || 'Install failed' };
    }
  };
}
