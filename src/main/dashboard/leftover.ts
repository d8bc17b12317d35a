import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { pidIsAlive, profileHome } from '../engine-files/index.ts';
import { endProcessTrees, findProcess, gatewayOwnershipProbe } from '../processes/index.ts';
import { replaceFile } from '../roots/index.ts';
import type { DashboardRegistry, ManagedDashboard } from './registry.ts';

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

/** Of this process, asked only once: on Windows the answer takes a while in which nothing else happens. */
let ownStart: string | null | undefined;

export async function recordServer({ proc, profileHome: home }: ManagedDashboard): Promise<void> {
  const started = proc.pid && (await startOf(proc.pid));
  ownStart ??= await startOf(process.pid);
  if (!proc.pid || !started || !ownStart) return;
  const record: ServerRecord = {
    server: { pid: proc.pid, started },
    startedBy: { pid: process.pid, started: ownStart },
  };
  try {
    replaceFile(recordFile(home), JSON.stringify(record));
  } catch (error) {
    // A full disk, for instance: the server itself may do without it.
    console.warn('[dashboard] the server was not recorded', error);
  }
}

/** Ends the server that an earlier run of the application left behind for the profile, with all its workers. */
export async function endLeftoverServer(profile: string, registry: DashboardRegistry): Promise<void> {
  const record = readRecord(recordFile(profileHome(profile)));
  // Whoever copies a profile copies the record, too: it then names the server of the original.
  if (!record || registry.hasProcess(record.server.pid)) return;
  const { server, startedBy } = record;
  if ((await startOf(server.pid)) !== server.started) return;
  if (startedBy.pid !== process.pid) {
    // Another instance of the application may be at work in this data root.
    const start = await startOf(startedBy.pid);
    if (start === null || start === startedBy.started) return;
  }
  const { clean } = await endProcessTrees(() => [server.pid]);
  if (!clean) console.warn('[dashboard] a server of an earlier run could not be ended', server.pid);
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

/** When the process began; undefined when there is none with this pid, null when nobody can say. */
async function startOf(pid: number): Promise<string | null | undefined> {
  if (!pidIsAlive(pid)) return undefined;
  if (process.platform === 'win32') {
    const start = await gatewayOwnershipProbe.getProcessStartIdentity(pid);
    if (start === 'dead') return undefined;
    return start === null ? null : String(start);
  }
  const found = await findProcess(pid);
  return found && `${bootMark()}${found.started}`;
}

/** Linux counts starts from the boot, so the same numbers may come back after the next one. */
function bootMark(): string {
  if (process.platform !== 'linux') return '';
  return `${readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim()} `;
}
