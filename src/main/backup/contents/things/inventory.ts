/** What an agent has, read in one pass: entry by entry as an archive gives them, or its folder here. */
import { createHash } from 'node:crypto';
import { documentNamed, isUntold } from '../names.ts';
import type { Server } from '../servers.ts';
import type { LostRows } from '../store/fill.ts';
import { unreadable } from './described.ts';
import { serversInDocument, thingsInDocument } from './documents.ts';
import { lineOfFiles } from './lines.ts';
import type { Thing } from './thing.ts';

/** More than people write, and little enough to be read while a window waits. */
export const MOST_DOCUMENT_BYTES = 4 << 20;

export type Inventory = ReturnType<typeof createInventory>;

export function createInventory() {
  const things: Thing[] = [];
  const files: { path: readonly string[]; digest: string }[] = [];
  const tops = new Set<string>();
  const servers: Server[] = [];

  /** Gives the bytes on as they come, and notes what they are once the last one has gone. */
  async function* readFile(path: readonly string[], size: number, bytes: AsyncIterable<Uint8Array>) {
    const name = path.join('/');
    const document = documentNamed(name);
    if (!document && isUntold(path)) return yield* bytes;
    const [sum, held] = [createHash('sha256'), [] as Uint8Array[]];
    for await (const chunk of bytes) {
      sum.update(chunk);
      if (document && size <= MOST_DOCUMENT_BYTES) held.push(chunk);
      yield chunk;
    }
    const digest = sum.digest('hex');
    if (!document) files.push({ path, digest });
    else if (size > MOST_DOCUMENT_BYTES) things.push(unreadable(name, digest));
    else {
      const whole = Buffer.concat(held);
      things.push(...thingsInDocument(document, whole));
      servers.push(...serversInDocument(document, whole));
    }
  }

  return {
    /** Where something lies at the top of the agent's folder, be it an empty folder: an import replaces all of it. */
    noteTop: (name: string) => void tops.add(name),
    tops: () => [...tops],
    readFile,
    /** What of a store is not taken over. */
    noteLostRows(store: string, rows: readonly LostRows[]): void {
      for (const { table, count } of rows) things.push(unreadable(store, String(count), `${table}: ${count}`));
    },
    /** Where the agent's models and providers stand. */
    servers: () => servers,
    /** All things, those with the same id numbered: two equal jobs run twice. */
    things(): Thing[] {
      const counts = new Map<string, number>();
      return [...things, ...thingsOfFiles(files)].map((thing) => {
        const count = (counts.get(thing.id) ?? 0) + 1;
        counts.set(thing.id, count);
        return count === 1 ? thing : { ...thing, id: `${thing.id} ${count}` };
      });
    },
  };
}

/** Folders whose members are one thing each; of other folders the whole is one. */
const SHELVES = ['plugins', 'skill-bundles', '.quorvel-bundles', 'cron'];

function thingsOfFiles(files: readonly { path: readonly string[]; digest: string }[]): Thing[] {
  const skills = new Set(
    files.flatMap(({ path }) => (/^skill\.md$/i.test(path.at(-1) ?? '') ? [path.slice(0, -1).join('/')] : [])),
  );
  const groups = Map.groupBy(files, ({ path }) => wholeOf(path, skills).join('/'));
  return [...groups].map(([whole, members]) => {
    const path = whole.split('/');
    const names = members.map((file) => file.path.at(-1) ?? '');
    const contents = members.map((file) => `${file.path.slice(path.length).join('/')}\0${file.digest}`);
    const name = SHELVES.includes(path[0] ?? '') || skills.has(whole) ? (path.at(-1) ?? whole) : whole;
    return {
      line: lineOfFiles(path, names),
      name,
      ...(name !== whole && { detail: whole }), // others may have the same name
      id: `file ${whole}`,
      content: createHash('sha256').update(contents.sort().join('\n')).digest('hex'),
    };
  });
}

/** The path of the thing that the file is part of: a skill is the nearest folder with such a file. */
function wholeOf(path: readonly string[], skills: ReadonlySet<string>): readonly string[] {
  const [top = ''] = path;
  if (top !== 'skills') return path.slice(0, SHELVES.includes(top) ? 2 : 1);
  const above = path.map((_, depth) => path.slice(0, depth));
  return above.findLast((folder) => skills.has(folder.join('/'))) ?? path;
}
