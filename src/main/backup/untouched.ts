import { existsSync } from 'node:fs';
import { DatabaseSync } from 'node:sqlite';
import { listProfileNames } from '../engine-files/index.ts';
import { profilePaths } from '../profile-paths/index.ts';

/** Whether nobody has worked here yet: there is only the default profile, and it has no conversations. */
export async function isUntouched(): Promise<boolean> {
  if ((await listProfileNames()).length > 1) return false;
  const { stateDb } = profilePaths();
  if (!existsSync(stateDb)) return true;
  try {
    using store = new DatabaseSync(stateDb, { readOnly: true, timeout: 5000 });
    return store.prepare('SELECT 1 FROM sessions LIMIT 1').get() === undefined;
  } catch {
    return false; // Who knows what is in it.
  }
}
