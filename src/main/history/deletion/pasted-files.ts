import { lstat, utimes } from 'node:fs/promises';
import { listPastedFiles, pastedInto } from '../../attachments/index.ts';
import { listProfileNames } from '../../engine-files/index.ts';
import { closeDbConnection, hasStore } from '../store.ts';
import { createSlices, type ProfileSlices } from './slices.ts';
import { eraseUnnamed, type MessageFiles, namesInSessions, pathsIn } from './unnamed-files.ts';

/** What was pasted and never sent goes with time. */
const UNSENT_MAX_AGE_MS = 30 * 24 * 60 * 60 * 1000;

/** They lie in one place for all profiles, and a branch or a copied text names those of another conversation. */
export const listPasted = async (): Promise<MessageFiles> => ({
  stored: await listPastedFiles(),
  word: 'desktop-staging',
  namesIn: pathsIn,
  profiles: await listProfileNames(),
});

export function pastedIntoSessions({ stored }: MessageFiles, sessionIds: readonly string[]): string[] {
  const folders = new Set(sessionIds.map(pastedInto));
  return [...stored.keys()].filter((name) => folders.has(name.slice(0, name.lastIndexOf('/') + 1)));
}

/** Removes what was pasted into a session and stands in no message. */
export async function clearStagedAttachments(sessionId: string): Promise<void> {
  const pasted = await listPasted();
  if (sessionId) await eraseUnnamed(createSlices('default'), pasted, pastedIntoSessions(pasted, [sessionId]));
}

/** Removes what was pasted long ago and stands in no message. */
export async function eraseUnsent(slices: ProfileSlices): Promise<void> {
  const pasted = await listPasted();
  const old: string[] = [];
  for (const [name, path] of pasted.stored) {
    if (Date.now() - (await lstat(path)).mtimeMs > UNSENT_MAX_AGE_MS) old.push(name);
  }
  // What is needed isn't looked for again before as long a time: that means to read whole stores.
  const now = new Date();
  for (const path of await eraseUnnamed(slices, pasted, old)) await utimes(path, now, now);
}

/** Lets `work` delete a profile's store, and removes what was pasted for its conversations alone. */
export async function erasePastedWith<T>(profile: string, work: () => Promise<T>): Promise<T> {
  const names = await pastedFor(profile).catch((error) => {
    console.warn('[sessions] pasted files of a profile stay for a while:', error);
    return [];
  });
  closeDbConnection(); // Windows deletes no file that is open.
  const result = await work();
  if (names.length > 0 && !hasStore(profile)) {
    await eraseUnnamed(createSlices('default'), await listPasted(), names).catch(() => {}); // They go with time.
  }
  return result;
}

async function pastedFor(profile: string): Promise<string[]> {
  const pasted = await listPasted();
  if (pasted.stored.size === 0 || !hasStore(profile)) return [];
  const slices = createSlices(profile);
  const ids = slices.reader().prepare('SELECT id FROM sessions').all();
  const sessionIds = ids.map(({ id }) => String(id));
  return [...pastedIntoSessions(pasted, sessionIds), ...(await namesInSessions(slices, pasted, sessionIds))];
}
