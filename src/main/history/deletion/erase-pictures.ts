/*
 * Collects the stored pictures that messages of the deleted sessions name, then reads the whole
 * message table and strikes out those that a remaining session names too. What is left is removed
 * from the disk. It pauses between reads, and asks for the reader again after each pause.
 */
import { rm } from 'node:fs/promises';
import { listManagedPictures } from '../images/index.ts';
import { createRest } from '../rest.ts';
import type { Slices } from './slices.ts';

const ROWS_AT_ONCE = 1000;

/** As bytes, since text functions stop at the zero character with which a list of parts begins. */
const MAY_NAME_A_PICTURE = `instr(CAST(content AS BLOB), CAST('images' AS BLOB)) > 0`;
const FILE_IN_IMAGES = /images[\\/]+([\w.-]+\w)/g;

const picturesIn = (content: unknown): string[] =>
  [...String(content).matchAll(FILE_IN_IMAGES)].map(([, name = '']) => name);

/** Removes the pictures that only messages of deleted sessions name. Call it while these messages are still there. */
export async function erasePictures(slices: Slices, sessionIds: readonly string[], profile: string): Promise<void> {
  const stored = await listManagedPictures(profile);
  if (stored.size === 0) return;
  const rest = createRest();
  const unwanted = new Map<string, string>();
  for (const id of sessionIds) {
    const rows = slices.reader().prepare(`SELECT content FROM messages WHERE session_id = ? AND ${MAY_NAME_A_PICTURE}`);
    for (const name of rows.all(id).flatMap((row) => picturesIn(row.content))) {
      const path = stored.get(name);
      // A name without a stored file is passed over, so nothing outside the managed pictures can
      // be removed.
      if (path) unwanted.set(name, path);
    }
    await rest();
  }

  const deleted = new Set(sessionIds);
  // Asked again before each step, so messages added meanwhile are read too. An empty table gives
  // 0, and the loop doesn't start.
  const lastId = () => Number(slices.reader().prepare('SELECT max(id) AS id FROM messages').get()?.id);
  // Steps go by id, not by row count: first 1 to 1000, then 1001 to 2000; gaps only make a step
  // smaller.
  for (let after = 0; unwanted.size > 0 && after < lastId(); after += ROWS_AT_ONCE) {
    const rows = slices
      .reader()
      .prepare(`SELECT session_id, content FROM messages WHERE id > ? AND id <= ? AND ${MAY_NAME_A_PICTURE}`)
      .all(after, after + ROWS_AT_ONCE);
    const kept = rows.filter((row) => !deleted.has(String(row.session_id)));
    for (const name of kept.flatMap((row) => picturesIn(row.content))) unwanted.delete(name);
    await rest();
  }
  for (const path of unwanted.values()) await rm(path, { force: true });
}
