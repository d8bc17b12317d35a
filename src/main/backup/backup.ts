/** Backup and import. The engine's own commands do the work; here they get the room for it. */
import { existsSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import type { MaintenanceOutcome } from '../../bridge/channels/install.ts';
import { profileArgs, runEngineCommand } from '../engine-files/index.ts';
import { beginProfileRuntimeTransition } from '../engine-state/index.ts';
import { closeDbConnection, settleHistory } from '../history/index.ts';
import { type EngineRuntimes, noteRunningGateways, resumeGateways } from '../install/index.ts';
import { enginePaths, profileOrActive } from '../profile-paths/index.ts';
import type { RootLease } from '../roots/index.ts';
import { adoptBoxRecord, discardBoxRecord, packBoxRecord } from './box-record.ts';
import { failed, LONG, refusal } from './outcome.ts';

export async function runOstrelBackup(profile?: string): Promise<MaintenanceOutcome<{ path: string }>> {
  const refused = refusal();
  if (refused) return refused;
  const key = profileOrActive(profile);
  await settleHistory(); // a name that was just given may not be on the disk yet
  const time = new Date().toISOString().replace(/[:.]/g, '-');
  // Not in the profile's folder, which its deletion takes along.
  const path = join(enginePaths.OSTREL_HOME, 'backups', `quorvel-${key}-${time}.tar.gz`);
  packBoxRecord(key);
  const { ok, error } = await runEngineCommand([...profileArgs(key), 'backup', '--output', path], LONG);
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
  const checked = await runEngineCommand([...profileArgs(key), 'import', '--check', archive], LONG);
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
    const { ok, error } = await runEngineCommand([...profileArgs(key), 'import', archive], LONG);
    if (ok && current()) adoptBoxRecord(key);
    return ok ? { success: true } : failed('command-failed', error);
  } finally {
    closeDbConnection(); // whoever opened it meanwhile may hold the file that was replaced
    lease.release();
    if (current()) await resumeGateways(runtimes, paused);
  }
}
