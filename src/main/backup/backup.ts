/** One archive with all profiles. The engine packs each of them. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { AgentFailure, MaintenanceFailure, MaintenanceOutcome } from '../../bridge/channels/install.ts';
import { moveWhenFree } from '../../platform/files/index.ts';
import { listProfileNames, profileArgs, runEngineCommand } from '../engine-files/index.ts';
import { settleHistory } from '../history/index.ts';
import { getActiveProfileNameSync, profileHome } from '../profile-paths/index.ts';
import { getRootState } from '../roots/index.ts';
import { discardBoxRecord, packBoxRecord } from './box-record.ts';
import { packBackup } from './contents/file.ts';
import { backupsFolder } from './leftovers.ts';
import { failed, failedBy, LONG, refusal } from './outcome.ts';
import { ownFolders } from './own-folders.ts';
import { inWorkFolder } from './work-folder.ts';

/** A profile that can't be saved doesn't cost the others: it is named. */
export async function runOstrelBackup(): Promise<MaintenanceOutcome<{ path: string; failures: AgentFailure[] }>> {
  const refused = refusal();
  if (refused) return refused;
  // Whoever imports it later sees by its name that it isn't their own.
  const name = getRootState()?.decision.kind === 'org' ? 'quorvel-work' : 'quorvel';
  const path = join(backupsFolder(), `${name}-${new Date().toISOString().replace(/[:.]/g, '-')}.tar`);
  const failures: AgentFailure[] = [];
  try {
    await settleHistory(); // a name that was just given may not be on the disk yet
    const active = getActiveProfileNameSync();
    const names = await listProfileNames();
    const all = [...ownFolders(names), ...names.filter(isAway)];
    // The active one first: where there is nothing yet, the import makes it active again.
    const profiles = all.toSorted((one, other) => Number(other === active) - Number(one === active));
    return await inWorkFolder(async (folder) => {
      const unfinished = join(folder, 'backup');
      await packBackup(unfinished, async (add) => {
        for (const profile of profiles) {
          const archive = join(folder, `${profile}.tar.gz`);
          const failure = await packProfile(profile, archive);
          if (failure?.error === 'disk-full') throw new Error('ENOSPC');
          if (failure) failures.push({ agent: profile, ...failure });
          else await add(profile, archive);
        }
      });
      const [first] = failures;
      if (first && failures.length === profiles.length) return first;
      await moveWhenFree(unfinished, path);
      return { success: true, path, failures };
    });
  } catch (error) {
    return failedBy(error, 'command-failed');
  }
}

/** A profile can be a link to a disk that isn't there now. */
const isAway = (profile: string) => !existsSync(profileHome(profile));

async function packProfile(profile: string, archive: string): Promise<MaintenanceFailure | undefined> {
  if (isAway(profile)) return failed('command-failed', `ENOENT: ${profileHome(profile)}`);
  packBoxRecord(profile);
  const { ok, error } = await runEngineCommand([...profileArgs(profile), 'backup', '--output', archive], LONG);
  discardBoxRecord(profile);
  return ok ? undefined : failed('command-failed', error);
}
