import { dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { EngineFileError } from './file-error.ts';

const SQLITE_BUSY = 5;

/**
 * Runs one short step while no other instance of the application runs one for the same folder.
 * SQLite's lock on an empty file serves, because the system itself drops it when its holder is killed.
 */
export function alone<T>(file: string, step: () => T): T {
  const lock = take(join(dirname(file), '.quorvel-files.lock'));
  try {
    return step();
  } finally {
    lock?.close();
  }
}

function take(path: string): DatabaseSync | undefined {
  let lock: DatabaseSync | undefined;
  try {
    lock = new DatabaseSync(path, { timeout: 1000 });
    lock.exec('BEGIN EXCLUSIVE');
    return lock;
  } catch (error) {
    lock?.close();
    if (error instanceof Error && 'errcode' in error && error.errcode === SQLITE_BUSY)
      throw new EngineFileError('file-busy', { file: dirname(path) });
    // A folder that knows no locks, as some network drives: the comparison before the rename has to do.
    return undefined;
  }
}
