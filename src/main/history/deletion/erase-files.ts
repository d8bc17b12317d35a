import { rm } from 'node:fs/promises';
import { listAttachedCopies } from '../../attachments/index.ts';
import { listManagedPictures } from '../images/index.ts';
import { createRest } from '../rest.ts';
import type { Slices } from './slices.ts';

const ROWS_AT_ONCE = 1000;

/** Files of one kind that were made for messages. */
interface Kind {
  /** What to remove, by the name that messages have for it. */
  stored: ReadonlyMap<string, string>;
  /** A message that names one holds one of these words. */
  words: readonly string[];
  namesIn(content: string, among: ReadonlyMap<string, string>): string[];
}

const FILE_IN_IMAGES = /images[\\/]+([\w.-]+\w)/g;

const pictures = async (profile: string): Promise<Kind> => ({
  stored: await listManagedPictures(profile),
  words: ['images'],
  namesIn: (content) => [...content.matchAll(FILE_IN_IMAGES)].map(([, name = '']) => name),
});

/** A path reads the same then in a text and in JSON, on every system. */
const withSlashes = (text: string) => text.replace(/[\\/]+/g, '/');

/** By their whole path: the user's own folders may have the same names. */
const copies = async (profile: string): Promise<Kind> => ({
  stored: new Map((await listAttachedCopies(profile)).map((path) => [withSlashes(path), path])),
  words: ['attachments', 'desktop-staging'],
  namesIn(content, among) {
    const text = withSlashes(content);
    return [...among.keys()].filter((path) => text.includes(path));
  },
});

/**
 * Removes the pictures and the copies of files that only messages of deleted sessions name. Call it while these
 * messages are still there.
 */
export async function eraseFiles(slices: Slices, sessionIds: readonly string[], profile: string): Promise<void> {
  for (const kind of [pictures, copies]) await eraseUnnamed(slices, sessionIds, await kind(profile));
}

async function eraseUnnamed(slices: Slices, sessionIds: readonly string[], { stored, words, namesIn }: Kind) {
  if (stored.size === 0) return;
  // As bytes, since text functions stop at the zero character with which a list of parts begins.
  const mayNameOne = words.map((word) => `instr(CAST(content AS BLOB), CAST('${word}' AS BLOB)) > 0`).join(' OR ');
  const rest = createRest();
  const unwanted = new Map<string, string>();
  for (const id of sessionIds) {
    const rows = slices.reader().prepare(`SELECT content FROM messages WHERE session_id = ? AND (${mayNameOne})`);
    for (const name of rows.all(id).flatMap((row) => namesIn(String(row.content), stored))) {
      const path = stored.get(name);
      if (path) unwanted.set(name, path);
    }
    await rest();
  }

  const deleted = new Set(sessionIds);
  const lastId = () => Number(slices.reader().prepare('SELECT max(id) AS id FROM messages').get()?.id);
  for (let after = 0; unwanted.size > 0 && after < lastId(); after += ROWS_AT_ONCE) {
    const rows = slices
      .reader()
      .prepare(`SELECT session_id, content FROM messages WHERE id > ? AND id <= ? AND (${mayNameOne})`)
      .all(after, after + ROWS_AT_ONCE);
    const kept = rows.filter((row) => !deleted.has(String(row.session_id)));
    for (const name of kept.flatMap((row) => namesIn(String(row.content), unwanted))) unwanted.delete(name);
    await rest();
  }
  for (const path of unwanted.values()) await rm(path, { force: true, recursive: true });
}
