import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { profileHome } from '../engine-files/index.ts';
import { endProcessTrees, findProcess, gatewayOwnershipProbe } from '../gateway/index.ts';
import { replaceFile } from '../roots/index.ts';
import type { ManagedDashboard } from './registry.ts';

/** A process, told apart from every other one that ever had its pid. */
interface Mark {
  pid: number;
  started: string;
}

/** Lies beside the log, for the case that this application is killed and leaves its server behind. */
interface ServerRecord {
  server: Mark;
  startedBy: Mark;
}

const recordFile = (home: string) => join(home, 'dashboard-server.json');

export async function recordServer({ proc, profileHome: home }: ManagedDashboard): Promise<void> {
  const [server, startedBy] = await Promise.all([markOf(proc.pid), markOf(process.pid)]);
  if (!server || !startedBy) return;
  try {
    replaceFile(recordFile(home), JSON.stringify({ server, startedBy } satisfies ServerRecord));
  } catch (error) {
    // A full disk, for instance: the server itself may do without it.
    console.warn('[dashboard] the server was not recorded', error);
  }
}

/** Ends the server that an earlier run of the application left behind for the profile, with all its workers. */
export async function endLeftoverServer(profile: string): Promise<void> {
  const record = readRecord(recordFile(profileHome(profile)));
  if (!record || !(await isRunning(record.server))) return;
  // Another instance of the application may be at work in this data root.
  if (record.startedBy.pid !== process.pid && (await isRunning(record.startedBy))) return;
  const { clean } = await endProcessTrees(() => [record.server.pid]);
  if (!clean) console.warn('[dashboard] a server of an earlier run could not be ended', record.server.pid);
}

function readRecord(file: string): ServerRecord | undefined {
  try {
    const { server, startedBy } = JSON.parse(readFileSync(file, 'utf8'));
    return isMark(server) && isMark(startedBy) ? { server, startedBy } : undefined;
  } catch {
    return undefined; // no record, or one that says nothing: there is nothing that may be signalled
  }
}

const isMark = (value: Partial<Mark> | undefined): value is Mark =>
  Number.isSafeInteger(value?.pid) && Number(value?.pid) > 1 && typeof value?.started === 'string';

const isRunning = async ({ pid, started }: Mark) => (await markOf(pid))?.started === started;

async function markOf(pid: number | undefined): Promise<Mark | undefined> {
  if (process.platform === 'win32') {
    const started = pid ? gatewayOwnershipProbe.getProcessStartIdentity(pid) : null;
    return pid && typeof started === 'number' ? { pid, started: String(started) } : undefined;
  }
  const found = pid && (await findProcess(pid));
  return found ? { pid: found.pid, started: `${bootMark()}${found.started}` } : undefined;
}

/** Linux counts starts from the boot, so the same numbers may come back after the next one. */
function bootMark(): string {
  if (process.platform !== 'linux') return '';
  return `${readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim()} `;
}
