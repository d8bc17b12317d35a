/** Backup, import, dump and migration. The engine's own commands do the work; here they get the room for it. */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { isAbsolute, join } from 'node:path';
import type { MaintenanceFailureCode, MaintenanceOutcome } from '../../bridge/channels/install.ts';
import { FULL_DISK } from '../../shared/full-disk.ts';
import { runEngineCommand } from '../engine-files/index.ts';
import { beginProfileRuntimeTransition, isBackendUpdateInFlight } from '../engine-state/index.ts';
import { closeDbConnection, settleHistory } from '../history/index.ts';
import { maskSecrets } from '../log/index.ts';
import { enginePaths, profileOrActive } from '../profile-paths/index.ts';
import type { RootLease } from '../roots/index.ts';
import { adoptBoxRecord, discardBoxRecord, packBoxRecord } from './box-record.ts';
import { canInvokeOstrelCli } from './program.ts';
import type { Tell } from './replacement/notices.ts';
import { noteRunningGateways, resumeGateways } from './replacement/paused-gateways.ts';
import type { EngineRuntimes } from './replacement/runtimes.ts';

const OPENCLAW_DIR_NAMES = ['.openclaw', '.clawdbot', '.moldbot'];
/** A store may have gigabytes. */
const LONG = { timeoutMs: 30 * 60_000 };

/** A full disk fails any step, and says nothing about the archive. */
function failed(error: MaintenanceFailureCode, reason = '') {
  if (FULL_DISK.test(reason)) return { success: false, error: 'disk-full' } as const;
  return { success: false, error, ...(reason && { reason: maskSecrets(reason.replace(/^Error: /, '')) }) } as const;
}

function refusal() {
  if (isBackendUpdateInFlight()) return failed('backend-update-in-progress');
  return canInvokeOstrelCli() ? undefined : failed('not-installed');
}

const forProfile = (key: string, ...words: string[]) => (key === 'default' ? words : ['--profile', key, ...words]);

export async function runOstrelBackup(profile?: string): Promise<MaintenanceOutcome<{ path: string }>> {
  const refused = refusal();
  if (refused) return refused;
  const key = profileOrActive(profile);
  await settleHistory(); // a name that was just given may not be on the disk yet
  const time = new Date().toISOString().replace(/[:.]/g, '-');
  // Not in the profile's folder, which its deletion takes along.
  const path = join(enginePaths.OSTREL_HOME, 'backups', `quorvel-${key}-${time}.tar.gz`);
  packBoxRecord(key);
  const { ok, error } = await runEngineCommand(forProfile(key, 'backup', '--output', path), LONG);
  discardBoxRecord(key);
  return ok && existsSync(path) ? { success: true, path } : failed('command-failed', error);
}

/** Puts an archive's content in place of the profile's. Its server and gateway hold the store open, so they pause. */
export async function runOstrelImport(
  runtimes: EngineRuntimes,
  current: RootLease,
  archive: string,
  profile?: string,
): Promise<MaintenanceOutcome> {
  const early = refusal();
  if (early) return early;
  if (typeof archive !== 'string' || !isAbsolute(archive)) return failed('archive-unusable');
  const key = profileOrActive(profile);
  // Nobody's answer is cut off for an archive that is no good.
  const checked = await runEngineCommand(forProfile(key, 'import', '--check', archive), LONG);
  if (!checked.ok) return failed('archive-unusable', checked.error);
  const late = current() ? refusal() : failed('root-locked');
  if (late) return late;

  const lease = beginProfileRuntimeTransition(key);
  if (!lease) return failed('profile-busy');
  let paused: string[] = [];
  try {
    paused = await noteRunningGateways(runtimes, [key]);
    const stops = await Promise.all([runtimes.stopDashboards(key), runtimes.stopGateway(key)]);
    if (!stops.every(({ clean }) => clean)) return failed('profile-busy');
    await settleHistory(); // what is still being written or erased was meant for the old store
    if (!current()) return failed('root-locked');
    closeDbConnection();
    discardBoxRecord(key); // that of a backup that was killed
    const { ok, error } = await runEngineCommand(forProfile(key, 'import', archive), LONG);
    if (ok && current()) adoptBoxRecord(key);
    return ok ? { success: true } : failed('command-failed', error);
  } finally {
    closeDbConnection(); // whoever opened it meanwhile may hold the file that was replaced
    lease.release();
    if (current()) await resumeGateways(runtimes, paused);
  }
}

/** What support asks for, or why there is none. */
export async function runOstrelDump(): Promise<string> {
  if (!canInvokeOstrelCli()) return 'Quorvel is not installed.';
  const { ok, output, error } = await runEngineCommand(forProfile(profileOrActive(), 'dump'), {
    timeoutMs: 30_000,
  });
  return maskSecrets(ok ? output : error);
}

export function checkOpenClawExists(): { found: boolean; path: string | null } {
  const path = OPENCLAW_DIR_NAMES.map((name) => join(homedir(), name)).find((folder) => existsSync(folder));
  return { found: path !== undefined, path: path ?? null };
}

/** Takes over what the active profile lacks; `tell` hears what was taken and what was left. */
export async function runClawMigrate(tell: Tell): Promise<MaintenanceOutcome> {
  const refused = refusal();
  if (refused) return refused;
  const { path } = checkOpenClawExists();
  if (!path) return failed('nothing-to-migrate');
  const { ok, output, error } = await runEngineCommand(forProfile(profileOrActive(), 'migrate', path), LONG);
  const log = maskSecrets(output);
  tell({ step: 1, totalSteps: 1, title: 'migration', detail: log.trim().split('\n').at(-1) ?? '', log });
  return ok ? { success: true } : failed('command-failed', error);
}
