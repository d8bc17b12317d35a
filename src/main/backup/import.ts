/** Puts a backup's content in place of the profiles'. The engine's own command does it, one profile after the other. */
import { rm } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { AgentFailure, AgentWork, MaintenanceFailure, MaintenanceOutcome } from '../../bridge/channels/install.ts';
import { type AgreedImport, type ImportQuestion, worksAlone } from '../../shared/engine/backup.ts';
import { profileArgs, runEngineCommand, setActiveProfile } from '../engine-files/index.ts';
import { beginProfileRuntimeTransition } from '../engine-state/index.ts';
import { wantGateway } from '../gateway/index.ts';
import { closeDbConnection, settleHistory } from '../history/index.ts';
import type { EngineRuntimes } from '../install/index.ts';
import { profileExists, profileOrActive } from '../profile-paths/index.ts';
import type { RootLease } from '../roots/index.ts';
import { addAgent } from './add-agent.ts';
import { adoptBoxRecord, discardBoxRecord } from './box-record.ts';
import { resumeBroughtJobsOf } from './brought-jobs.ts';
import { differencesOf } from './contents/differences.ts';
import { type PackedProfile, type UnpackedBackup, unpackBackup } from './contents/file.ts';
import { inventoryOf } from './contents/home.ts';
import { createInventory, type Inventory } from './contents/things/inventory.ts';
import { failed, failedBy, LONG, refusal } from './outcome.ts';
import { ownFolders } from './own-folders.ts';
import { isUntouched } from './untouched.ts';
import { inWorkFolder } from './work-folder.ts';

export interface ImportParts {
  runtimes: EngineRuntimes;
  /** What the agent is at, also for others. */
  workOf(profile: string): Promise<AgentWork | undefined>;
  /** Whether the user has written to the agent in the window. */
  hasSentSince(profile: string, time: number): boolean;
  /** Counts the profile's usage so far; `work` then replaces its store. */
  countUsageBefore<T>(profile: string, work: () => Promise<T>): Promise<T>;
}

/** Reads the whole archive and changes nothing. What it gives is what the user must agree to. */
export async function inspectBackup(
  archive: string,
  profile?: string,
): Promise<MaintenanceOutcome<{ question: ImportQuestion }>> {
  const { brought, look } = createInventories();
  async function compared([agent, archived]: [string, Inventory]) {
    const isNew = !profileExists(agent);
    const present = await inventoryOf(isNew ? 'default' : agent, archived.tops());
    return { profile: agent, isNew, archived: archived.things(), present: present.things() };
  }

  return withBackup(
    archive,
    profile,
    async (backup) => {
      for (const { profile: agent, file } of backup.profiles) {
        const words = [...profileArgs(profileExists(agent) ? agent : undefined), 'import', '--check', file];
        const { ok, error } = await runEngineCommand(words, LONG);
        if (!ok) return failed('archive-unusable', error);
      }
      const differences = differencesOf(await Promise.all([...brought].map(compared)));
      return { success: true, question: { ...scopeOf(backup), differences } };
    },
    look,
  );
}

/** Imports what the user has agreed to, and no other archive that lies there by now. Each profile is whole or untouched. */
export async function runOstrelImport(
  parts: ImportParts,
  current: RootLease,
  archive: string,
  profile: string | undefined,
  agreed: AgreedImport,
): Promise<MaintenanceOutcome<{ agents: string[]; failures: AgentFailure[]; active?: string; paused?: string[] }>> {
  const { brought, look } = createInventories();
  const agreedAt = performance.now();
  const importAgreed = async (backup: UnpackedBackup) => {
    const { digest, replaced, added } = agreed;
    if (!isDeepStrictEqual(scopeOf(backup), { digest, replaced, added })) return failed('backup-changed');
    const packed = backup.profiles;
    const isFirst = await isUntouched();
    const own = ownFolders(packed.map((it) => it.profile));
    const failures: AgentFailure[] = [];
    const paused: string[] = [];
    for (const agent of packed) {
      const isNew = isFirst || added.includes(agent.profile);
      const isLink = profileExists(agent.profile) && !own.includes(agent.profile);
      const late = current() ? refusal() : failed('root-locked');
      const failure =
        late ?? (isLink ? failed('folder-shared') : await importAgent(parts, current, agent, agreedAt, paused));
      if (failure) failures.push({ agent: agent.profile, ...failure });
      // At once: killed before, Quorvel would never start it, nor after another import, to which it isn't new. The question
      // has named what it will do by itself.
      else if (current() && isNew && brought.get(agent.profile)?.things().some(worksAlone)) wantGateway(agent.profile);
      await rm(agent.file, { recursive: true, maxRetries: 9 }); // the next one may need the room
    }
    const [first] = failures;
    if (first && failures.length === packed.length) return first;
    const agents = packed.map((it) => it.profile).filter((name) => failures.every(({ agent }) => agent !== name));
    // The agent that was active stands first in a backup.
    const [active] = agents;
    const isActive = isFirst && active !== 'default' && active && current() && (await setActiveProfile(active));
    return {
      success: true as const,
      agents,
      failures,
      ...(isActive && { active }),
      ...(paused.length > 0 && { paused }),
    };
  };
  return withBackup(archive, profile, importAgreed, look);
}

/** What each agent of an archive has, noted while it is unpacked. */
function createInventories() {
  const brought = new Map<string, Inventory>();
  function look(agent: string): Inventory {
    const inventory = createInventory();
    brought.set(agent, inventory);
    return inventory;
  }
  return { brought, look };
}

async function withBackup<Outcome>(
  archive: string,
  profile: string | undefined,
  work: (backup: UnpackedBackup) => Promise<Outcome>,
  look: (profile: string) => Inventory,
): Promise<Outcome | MaintenanceFailure> {
  const refused = refusal();
  if (refused) return refused;
  if (typeof archive !== 'string' || !isAbsolute(archive)) return failed('archive-unusable');
  const owner = profileOrActive(profile);
  try {
    return await inWorkFolder(async (folder) => work(await unpackBackup(archive, owner, folder, look)));
  } catch (error) {
    return failedBy(error, 'archive-unusable');
  }
}

function scopeOf({ digest, profiles }: UnpackedBackup): AgreedImport {
  const names = profiles.map(({ profile }) => profile);
  return { digest, replaced: names.filter(profileExists), added: names.filter((name) => !profileExists(name)) };
}

/** A present profile's server and gateway hold its store open, so they pause, unless the agent is at work. */
async function importAgent(
  { runtimes, workOf, hasSentSince, countUsageBefore }: ImportParts,
  current: RootLease,
  { profile, file }: PackedProfile,
  agreedAt: number,
  paused: string[],
): Promise<MaintenanceFailure | undefined> {
  if (!profileExists(profile)) return addAgent(profile, file, paused);
  const lease = beginProfileRuntimeTransition(profile);
  if (!lease) return failed('profile-busy');
  try {
    const work = await workOf(profile);
    if (work) return { ...failed('profile-busy'), work };
    const stops = await Promise.all([runtimes.stopDashboards(profile), runtimes.stopGateway(profile)]);
    if (!stops.every(({ clean }) => clean)) return failed('profile-busy');
    // Unpacking takes minutes, in which the user may have gone on; now nobody can any more.
    if (hasSentSince(profile, agreedAt)) return failed('newer-messages');
    await settleHistory(); // what is still being written or erased was meant for the old store
    if (!current()) return failed('root-locked');
    closeDbConnection();
    discardBoxRecord(profile); // that of an import that was killed
    const { ok, error } = await countUsageBefore(profile, () =>
      runEngineCommand([...profileArgs(profile), 'import', file], LONG),
    );
    if (ok && current()) adoptBoxRecord(profile);
    if (ok) paused.push(...(await resumeBroughtJobsOf(profile)));
    return ok ? undefined : failed('command-failed', error);
  } finally {
    closeDbConnection(); // whoever opened it meanwhile may hold the file that was replaced
    lease.release();
  }
}
