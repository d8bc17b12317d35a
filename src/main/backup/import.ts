/** Puts a backup's content in place of the profiles'. The engine's own command does it, one profile after the other. */
import { rm } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { AgentFailure, MaintenanceFailure, MaintenanceOutcome } from '../../bridge/channels/install.ts';
import type { ImportQuestion } from '../../shared/engine/backup.ts';
import { profileArgs, runEngineCommand } from '../engine-files/index.ts';
import { beginProfileRuntimeTransition } from '../engine-state/index.ts';
import { closeDbConnection, settleHistory } from '../history/index.ts';
import { type EngineRuntimes, noteRunningGateways, resumeGateways } from '../install/index.ts';
import { profileExists, profileOrActive } from '../profile-paths/index.ts';
import type { RootLease } from '../roots/index.ts';
import { addAgent } from './add-agent.ts';
import { adoptBoxRecord, discardBoxRecord } from './box-record.ts';
import { type PackedProfile, unpackBackup } from './contents/file.ts';
import { newcomersOf } from './contents/newcomers.ts';
import { presentSettings } from './contents/present.ts';
import { failed, failedBy, LONG, refusal } from './outcome.ts';
import { ownFolders } from './own-folders.ts';
import { inWorkFolder } from './work-folder.ts';

export interface ImportParts {
  runtimes: EngineRuntimes;
  /** Counts the profile's usage so far; `work` then replaces its store. */
  countUsageBefore<T>(profile: string, work: () => Promise<T>): Promise<T>;
}

/** A longer question can't be read, so nobody could agree to it. */
const MOST_NAMED_CHARACTERS = 50_000;

/** Reads the whole archive and changes nothing. What it gives is what the user must agree to. */
export async function inspectBackup(
  archive: string,
  profile?: string,
): Promise<MaintenanceOutcome<{ question: ImportQuestion }>> {
  return withBackup(archive, profile, async (agents) => {
    for (const { profile: agent, file } of agents) {
      const words = [...profileArgs(profileExists(agent) ? agent : undefined), 'import', '--check', file];
      const { ok, error } = await runEngineCommand(words, LONG);
      if (!ok) return failed('archive-unusable', error);
    }
    const question = await questionAbout(agents);
    const length = question.newcomers.reduce((sum, { text }) => sum + text.length, 0);
    return length > MOST_NAMED_CHARACTERS ? failed('archive-unusable') : { success: true, question };
  });
}

/** Imports what the user has agreed to, and no other archive that lies there by now. Each profile is whole or untouched. */
export async function runOstrelImport(
  parts: ImportParts,
  current: RootLease,
  archive: string,
  profile: string | undefined,
  agreed: ImportQuestion,
): Promise<MaintenanceOutcome<{ agents: string[]; failures: AgentFailure[] }>> {
  return withBackup(archive, profile, async (packed) => {
    if (!isDeepStrictEqual(await questionAbout(packed), agreed)) return failed('backup-changed');
    const own = ownFolders(packed.map((it) => it.profile));
    const failures: AgentFailure[] = [];
    for (const agent of packed) {
      const isLink = profileExists(agent.profile) && !own.includes(agent.profile);
      const late = current() ? refusal() : failed('root-locked');
      const failure = late ?? (isLink ? failed('folder-shared') : await importAgent(parts, current, agent));
      if (failure) failures.push({ agent: agent.profile, ...failure });
      await rm(agent.file); // the next one may need the room
    }
    const [first] = failures;
    if (first && failures.length === packed.length) return first;
    const agents = packed.map((it) => it.profile).filter((name) => failures.every(({ agent }) => agent !== name));
    return { success: true, agents, failures };
  });
}

async function withBackup<Outcome>(
  archive: string,
  profile: string | undefined,
  work: (agents: PackedProfile[]) => Promise<Outcome>,
): Promise<Outcome | MaintenanceFailure> {
  const refused = refusal();
  if (refused) return refused;
  if (typeof archive !== 'string' || !isAbsolute(archive)) return failed('archive-unusable');
  const owner = profileOrActive(profile);
  try {
    return await inWorkFolder(async (folder) => work(await unpackBackup(archive, owner, folder)));
  } catch (error) {
    return failedBy(error, 'archive-unusable');
  }
}

async function questionAbout(agents: readonly PackedProfile[]): Promise<ImportQuestion> {
  const names = agents.map(({ profile }) => profile);
  const compared = agents.map(async (agent) => ({ ...agent, present: await presentSettings(agent.profile) }));
  return {
    replaced: names.filter(profileExists),
    added: names.filter((name) => !profileExists(name)),
    newcomers: newcomersOf(await Promise.all(compared)),
  };
}

/** A present profile's server and gateway hold its store open, so they pause. */
async function importAgent(
  { runtimes, countUsageBefore }: ImportParts,
  current: RootLease,
  { profile, file }: PackedProfile,
): Promise<MaintenanceFailure | undefined> {
  if (!profileExists(profile)) return addAgent(profile, file);
  const lease = beginProfileRuntimeTransition(profile);
  if (!lease) return failed('profile-busy');
  let paused: string[] = [];
  try {
    paused = await noteRunningGateways(runtimes, [profile]);
    const stops = await Promise.all([runtimes.stopDashboards(profile), runtimes.stopGateway(profile)]);
    if (!stops.every(({ clean }) => clean)) return failed('profile-busy');
    await settleHistory(); // what is still being written or erased was meant for the old store
    if (!current()) return failed('root-locked');
    closeDbConnection();
    discardBoxRecord(profile); // that of a backup that was killed
    const { ok, error } = await countUsageBefore(profile, () =>
      runEngineCommand([...profileArgs(profile), 'import', file], LONG),
    );
    if (ok && current()) adoptBoxRecord(profile);
    return ok ? undefined : failed('command-failed', error);
  } finally {
    closeDbConnection(); // whoever opened it meanwhile may hold the file that was replaced
    lease.release();
    if (current()) await resumeGateways(runtimes, paused);
  }
}
