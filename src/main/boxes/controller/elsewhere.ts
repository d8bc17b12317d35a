import { resolve } from 'node:path';
import type { BoxSnapshot } from '../../../shared/boxes/snapshot.ts';
import { whileBusy } from '../../../shared/while-busy.ts';
import { listProfileNames } from '../../engine-files/index.ts';
import { profileHome } from '../../profile-paths/index.ts';
import type { IsOffered } from '../planner/models.ts';
import type { ModelOffer } from '../store/candidate.ts';
import { type Activation, isOccupied, isUsable, type KnownBox } from './activation.ts';
import { type RestartOutcome, restartRuntime, seemsIdle } from './admission.ts';
import { runtimeAdoption } from './adoption.ts';
import { isRestartOwed, markRestartOwed } from './owed-restart.ts';
import { boxRuntimeVersion } from './runtime-version.ts';

/** What the other profiles go by, after a synchronisation of this one. */
export function knownBox({ box, models, excessModels }: BoxSnapshot, offer?: ModelOffer): KnownBox {
  const groups = models.map(({ groupKey }) => groupKey);
  // A list that was cut proves nothing, and an older box names no model while it changes from one to the next.
  const isWhole = !excessModels;
  const isOffered: IsOffered = (key) => !isWhole || groups.includes(key) || (key === null && groups.length === 0);
  return { address: box.address, serialNumber: box.serialNumber, isOffered, ...(offer && { offer }) };
}

/**
 * The messengers and schedules of the other profiles run too. They follow a box that has moved, has withdrawn a model or
 * has taken another's place, so that they don't speak with whoever is at an old address. What can't be done beside an
 * answer or a job is `behind`, and done once they have ended.
 */
export async function followElsewhere(it: Activation, box: KnownBox): Promise<void> {
  try {
    it.behind = (await follow(it, box)) ? undefined : box;
  } catch (error) {
    // A profile that can't be read now follows later, and takes nothing from this one.
    it.behind = undefined;
    console.warn('[intranet] another profile stays behind:', (error as Error).name);
  }
}

/** Between two synchronisations. */
export async function catchUpElsewhere(it: Activation): Promise<void> {
  const { behind } = it;
  if (!behind || isOccupied(it) || !isUsable(it)) return;
  const mark = (busy: boolean) => {
    it.synchronizing = busy;
  };
  await whileBusy(mark, () => followElsewhere(it, behind));
}

/** False while an engine is at work. */
async function follow(it: Activation, { isOffered, offer, ...box }: KnownBox): Promise<boolean> {
  const { status, changed } = await it.session.follow(box, isOffered, offer);
  for (const folder of changed) {
    if (resolve(folder) === resolve(it.profileDir)) runtimeAdoption(it);
    else markRestartOwed(folder, true);
  }
  let isDone = status !== 'busy' && status !== 'runtime-busy';
  for (const profile of await listProfileNames()) {
    if (profile === it.state.profile || !isRestartOwed(profileHome(profile))) continue;
    const outcome = await restart(it, profile);
    if (outcome === 'ready') markRestartOwed(profileHome(profile), false);
    else if (outcome !== 'failed') isDone = false;
  }
  return isDone;
}

async function restart(it: Activation, profile: string): Promise<RestartOutcome> {
  // An attempt holds new answers back for a moment, so the engines are asked first, perhaps again and again.
  if (!(await seemsIdle(it.engines, 'restart', profile).catch(() => false))) return 'busy';
  const profileDir = profileHome(profile);
  const version = () => boxRuntimeVersion(it.root, profileDir);
  const other = { ...it, profileDir, version, state: { ...it.state, profile } };
  return restartRuntime(other, version()).catch(() => 'failed'); // It stays owed.
}
