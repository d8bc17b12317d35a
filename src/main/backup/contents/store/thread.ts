/** The program of the thread that fills a new store: there may be gigabytes. */
import { DatabaseSync } from 'node:sqlite';
import { parentPort, workerData } from 'node:worker_threads';
import type { Server } from '../servers.ts';
import { fillStore } from './fill.ts';
import { forgetStrangers } from './strangers.ts';

export interface FillTask {
  /** The store to fill. Nobody else has it open, and after a failure nobody wants it. */
  file: string;
  archived: string;
  servers: readonly Server[];
}

function fill({ file, archived, servers }: FillTask) {
  using store = new DatabaseSync(file, { enableForeignKeyConstraints: false });
  const mode = store.prepare('PRAGMA journal_mode').get()?.journal_mode;
  // Node lets nobody write without any journal, and a log beside the file would take the same room once more.
  store.exec('PRAGMA journal_mode = MEMORY; PRAGMA synchronous = OFF; PRAGMA trusted_schema = OFF');
  store.prepare('ATTACH ? AS archived').run(archived);
  using reader = new DatabaseSync(archived);
  reader.exec('PRAGMA trusted_schema = OFF');
  store.exec('BEGIN');
  const lost = fillStore(store, reader);
  forgetStrangers(store, servers);
  store.exec(`COMMIT; DETACH archived; PRAGMA journal_mode = ${mode}`);
  return lost;
}

parentPort?.postMessage(fill(workerData));
