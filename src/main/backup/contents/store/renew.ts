/** An archived store comes as its rows alone: whoever made it could have it write, or change what is written, by itself. */
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { copyFile, mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { Worker } from 'node:worker_threads';
import { engineEnvironment, runEngineCommand } from '../../../engine-files/index.ts';
import { createOwnTables } from '../../../history/index.ts';
import { ensureSessionRouteTable } from '../../../models/index.ts';
import { LONG } from '../../outcome.ts';
import { STORE, type StoreName } from '../names.ts';
import type { Server } from '../servers.ts';
import type { LostRows } from './fill.ts';
import type { FillTask } from './thread.ts';

/** In the bundle it is an entry of its own (scripts/build.ts), one folder above the code. */
const THREAD = new URL(import.meta.url.endsWith('.ts') ? 'thread.ts' : '../store-thread.js', import.meta.url);

export type RenewStore = ReturnType<typeof createStoreRenewal>;

/** Makes stores as they are made here, with the rows of archived ones. What it needs for that stays in the folder. */
export function createStoreRenewal(folder: string) {
  const empty: Partial<Record<StoreName, Promise<string>>> = {};

  /** The engine makes one as it looks, in a data root without any, for a conversation. */
  async function makeEmpty(name: StoreName): Promise<string> {
    const home = join(folder, `empty-${name}`);
    const file = join(home, name);
    await mkdir(home);
    if (name === STORE) {
      const env = { ...engineEnvironment(), OSTREL_HOME: home };
      const words = ['sessions', 'export', '--session-id', 'none', '--format', 'md', '--output', home];
      const { error } = await runEngineCommand(words, { ...LONG, env });
      if (!existsSync(file)) throw new Error(error);
    }
    using store = new DatabaseSync(file);
    // What Quorvel couldn't read or write in an odd one of these would cost the whole history, or each prompt.
    createOwnTables(store);
    ensureSessionRouteTable(store);
    store.exec('PRAGMA wal_checkpoint(TRUNCATE)'); // it is copied without its log
    return file;
  }

  return async (name: StoreName, archived: string, file: string, servers: readonly Server[]): Promise<LostRows[]> => {
    empty[name] ??= makeEmpty(name);
    await copyFile(await empty[name], file);
    const task: FillTask = { file, archived, servers };
    const [lost] = await once(new Worker(THREAD, { workerData: task, execArgv: [] }), 'message');
    return lost;
  };
}
