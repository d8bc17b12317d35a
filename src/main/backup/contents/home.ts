import { createReadStream } from 'node:fs';
import { readdir, realpath, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { profileOwnership } from '../../box-manifest/index.ts';
import { enginePaths, profileHome } from '../../profile-paths/index.ts';
import { BOX_RECORD, isUntold, takenPath } from './names.ts';
import { createInventory, type Inventory } from './things/inventory.ts';

/** What the engine begins with where it has no such file yet. */
const BEGINNINGS = {
  'kanban.json': { current: 'default', boards: [{ slug: 'default', name: 'Default', archived: false }], tasks: [] },
  'pairing.json': { approved: [], pending: [], failures: {} },
};

/** What the profile has here, of the folders and files with these names. Whatever can't be read is missing, and so counts as new. */
export async function inventoryOf(profile: string, tops: readonly string[]): Promise<Inventory> {
  const home = profileHome(profile);
  const inventory = createInventory();

  const drain = async (path: readonly string[], size: number, bytes: AsyncIterable<Uint8Array>) => {
    for await (const _ of inventory.readFile(path, size, bytes));
  };
  const readText = (name: string, text: string) =>
    drain(name.split('/'), text.length, Readable.from([Buffer.from(text)]));

  /** As the engine packs it: a link is what it leads to, and one that leads in a circle is nothing. */
  async function visit(brought: readonly string[], above: readonly string[]): Promise<void> {
    const path = takenPath(brought);
    if (!path || isUntold(path)) return;
    const place = join(home, ...brought);
    const found = await stat(place).catch(() => undefined);
    if (found?.isFile()) return drain(path, found.size, createReadStream(place)).catch(() => {});
    const folder = found?.isDirectory() && (await realpath(place));
    if (!folder || above.includes(folder)) return;
    for (const name of await readdir(place).catch(() => [])) await visit([...brought, name], [...above, folder]);
  }

  for (const top of tops) await visit([top], [await realpath(home)]);
  for (const [name, beginning] of Object.entries(BEGINNINGS))
    if (tops.includes(name) && !(await stat(join(home, name)).catch(() => undefined)))
      await readText(name, JSON.stringify(beginning));
  if (tops.includes('desktop')) await readText(BOX_RECORD, boxRecord(home));
  return inventory;
}

function boxRecord(home: string): string {
  try {
    return JSON.stringify(profileOwnership(enginePaths.OSTREL_HOME, home));
  } catch {
    return '{}'; // a damaged one has switched the appliance off
  }
}
