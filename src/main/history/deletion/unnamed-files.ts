import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { attachedToMessages } from '../../outbox/index.ts';
import { profileHome } from '../../profile-paths/index.ts';
import { storedContinuations } from '../overlays/index.ts';
import { createRest } from '../rest.ts';
import { hasStore } from '../store.ts';
import type { ProfileSlices } from './slices.ts';
import { readDeletedSessions } from './unfinished.ts';

const ROWS_AT_ONCE = 1000;

/** Files of one kind that were made for messages. */
export interface MessageFiles {
  /** Their paths, by the names that messages have for them. */
  stored: ReadonlyMap<string, string>;
  /** A message that names one holds this word. */
  word: string;
  namesIn(content: string, among: Iterable<string>): string[];
  /** Whose messages may name one. */
  profiles: readonly string[];
}

/** For files that are named by their path from this folder on: where the data root lies may have changed since. */
export function pathsIn(content: string, among: Iterable<string>): string[] {
  // So a path reads the same in a text and in JSON, on every system.
  const text = content.replace(/[\\/]+/g, '/');
  return [...among].filter((path) => text.includes(path));
}

/** As bytes, since text functions stop at the zero character with which a list of parts begins. */
const mayName = ({ word }: MessageFiles): string => `instr(CAST(content AS BLOB), CAST('${word}' AS BLOB)) > 0`;

/** The names of the files that these sessions' messages have. */
export async function namesInSessions(
  slices: ProfileSlices,
  files: MessageFiles,
  ids: readonly string[],
): Promise<string[]> {
  const rest = createRest();
  const names: string[] = [];
  for (const id of ids) {
    const rows = slices.reader().prepare(`SELECT content FROM messages WHERE session_id = ? AND ${mayName(files)}`);
    names.push(...rows.all(id).flatMap((row) => files.namesIn(String(row.content), files.stored.keys())));
    await rest();
  }
  return names;
}

/**
 * Removes those of the named files that no message has any more, and answers the paths of the others. While a store
 * can't be read, all stay.
 */
export async function eraseUnnamed(
  slices: ProfileSlices,
  files: MessageFiles,
  names: Iterable<string>,
): Promise<string[]> {
  const asked = new Set(names);
  const unwanted = new Map([...files.stored].filter(([name]) => asked.has(name)));
  const needed: string[] = [];
  const keep = (content: string) => {
    for (const name of files.namesIn(content, unwanted.keys())) {
      const path = unwanted.get(name);
      if (path !== undefined) needed.push(path);
      unwanted.delete(name);
    }
  };
  try {
    for (const file of unwanted.size > 0 ? attachedToMessages() : []) if ('path' in file) keep(file.path);
    for (const profile of files.profiles) {
      if (unwanted.size === 0) break;
      if (hasStore(profile)) await readNaming(slices.besides(profile), files, keep);
      // It can be a link to a disk that isn't there now.
      else if (!existsSync(profileHome(profile))) throw new Error(`${profile} is away`);
    }
  } catch (error) {
    if (!slices.holds()) throw error; // The store was let go of, and the next look at the list tries again.
    console.warn('[sessions] files stay, since a store can’t be read:', error);
    return [];
  }
  for (const path of unwanted.values()) await rm(path, { force: true, recursive: true });
  return needed;
}

/** Gives all messages of a store that may name such a file, but for those that wait for their own deletion. */
async function readNaming(slices: ProfileSlices, files: MessageFiles, read: (content: string) => void): Promise<void> {
  const rest = createRest();
  const deleted = new Set(readDeletedSessions(slices.reader()));
  storedContinuations(slices.reader()).forEach(read);
  const lastId = () => Number(slices.reader().prepare('SELECT max(id) AS id FROM messages').get()?.id);
  for (let after = 0; after < lastId(); after += ROWS_AT_ONCE) {
    const rows = slices
      .reader()
      .prepare(`SELECT session_id, content FROM messages WHERE id > ? AND id <= ? AND ${mayName(files)}`)
      .all(after, after + ROWS_AT_ONCE);
    for (const row of rows) if (!deleted.has(String(row.session_id))) read(String(row.content));
    await rest();
  }
}
