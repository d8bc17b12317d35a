import { readdirSync, readlinkSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { setImmediate as letOthersRun } from 'node:timers/promises';

const LISTENING = '0A';

/** In a list of listeners, a process whose files we may not see: another user's, mostly. Nothing can signal this number. */
export const HIDDEN_PROCESS = Number.NaN;

interface ListenerSearch {
  /** When this process holds every listening socket, nobody else is looked at: others could only have them from it. */
  likely?: number;
  limitMs?: number;
  proc?: string;
}

/** The processes that listen on a TCP port, from the process file system; null when it doesn't tell all of them in time. */
export async function nativeLinuxListeningPids(
  port: number,
  { likely, limitMs = Number.POSITIVE_INFINITY, proc = '/proc' }: ListenerSearch = {},
): Promise<number[] | null> {
  const deadline = performance.now() + limitMs;
  const inTime = () => {
    if (performance.now() > deadline) throw new Error('out of time');
  };
  try {
    const tables = await Promise.all(['tcp', 'tcp6'].map((name) => readTable(proc, name)));
    if (tables.every((table) => table === null)) return null;
    const wanted = new Set(tables.flatMap((table) => (table === null ? [] : listeningSockets(table, port, inTime))));
    if (wanted.size === 0) return [];
    const heldBy = (pid: number | string) => wanted.intersection(new Set(socketsOf(`${proc}/${pid}/fd`, inTime)));
    if (likely && heldBy(likely).size === wanted.size) return [likely];

    let found = new Set<string>();
    const pids: number[] = [];
    for (const pid of readdirSync(proc).filter((name) => /^\d+$/.test(name))) {
      await letOthersRun();
      const held = heldBy(pid);
      if (held.size > 0) pids.push(Number(pid));
      found = found.union(held);
    }
    return found.size === wanted.size ? pids : [...pids, HIDDEN_PROCESS];
  } catch {
    return null; // unreadable, of another form, or too slow: all mean that nothing is known
  }
}

/** Null for a missing table: a system without IPv6 has none for it, and nobody listens there. */
async function readTable(proc: string, table: string): Promise<string | null> {
  try {
    return await readFile(`${proc}/net/${table}`, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    throw error;
  }
}

function listeningSockets(table: string, port: number, inTime: () => void): string[] {
  const [head = '', ...lines] = table.trimEnd().split('\n');
  if (!head.includes('local_address')) throw new Error('not a table of sockets');
  return lines.flatMap((line) => {
    inTime();
    const fields = line.trim().split(/\s+/);
    const [, local] = /^[\dA-F]+:([\dA-F]{4})$/i.exec(fields[1] ?? '') ?? [];
    const inode = fields[9];
    if (!local || inode === undefined) throw new Error('not a table of sockets');
    if (fields[3] !== LISTENING || Number.parseInt(local, 16) !== port) return [];
    if (!/^[1-9]\d*$/.test(inode)) throw new Error('a listener without a socket');
    return [inode];
  });
}

function socketsOf(folder: string, inTime: () => void): string[] {
  inTime();
  let handles: string[];
  try {
    handles = readdirSync(folder);
  } catch {
    return []; // ended meanwhile, or another user's
  }
  return handles.flatMap((handle) => {
    inTime();
    try {
      return /^socket:\[(\d+)\]$/.exec(readlinkSync(`${folder}/${handle}`))?.[1] ?? [];
    } catch {
      return []; // closed meanwhile
    }
  });
}
