import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { moveWhenFree } from '../../../platform/files/index.ts';
import type { BundleInstallResult } from '../../../shared/skills/outcomes.ts';
import type { BundleMarker } from '../../../shared/skills/records.ts';
import { listProfileNames } from '../../engine-files/index.ts';
import { safeWriteFile } from '../../shared-files/index.ts';
import { failed } from '../refusal.ts';
import { markerPath } from '../rules/layout.ts';
import { type SkillTarget, skillTarget } from '../target.ts';
import { type Move, undoSwap, workroom } from './swap.ts';

const queues = new Map<string, Promise<unknown>>();

/** Runs `work` while no other change of the profile's skills does; a reader so never sees one half done. */
export function inTurn<T>({ home }: SkillTarget, work: () => Promise<T>): Promise<T> {
  const result = (queues.get(home) ?? Promise.resolve()).then(work);
  queues.set(home, Promise.allSettled([result]));
  return result;
}

const remove = (folder: string) => rm(folder, { recursive: true, force: true, maxRetries: 5 }); // on Windows a scanner may be in it

/** Holds what can't be removed, such as files that a container has written as administrator. */
const asideOf = (home: string) => `${workroom(home)}-left`;

/** The workroom is cleared only when nothing in it is needed any more. */
async function tidy(target: SkillTarget): Promise<void> {
  await undoSwap(target);
  const [room, aside] = [workroom(target.home), asideOf(target.home)];
  try {
    await remove(room);
  } catch (error) {
    console.warn('[skills] what was replaced stays in', aside, (error as Error).message);
    await mkdir(aside, { recursive: true, mode: 0o700 });
    await moveWhenFree(room, join(aside, crypto.randomUUID()));
  }
}

const tidyOrLeave = (target: SkillTarget) =>
  tidy(target).catch((error) =>
    console.warn(`[skills] the next change must tidy up in ${target.profile}:`, error.message),
  );

/** `work` has its turn and an empty workroom. When it fails, the profile is as it was before. */
export function inWorkroom<T>(target: SkillTarget, work: (room: string) => Promise<T>): Promise<T> {
  return inTurn(target, async () => {
    await tidy(target);
    await mkdir(workroom(target.home), { mode: 0o700 });
    return work(workroom(target.home)).finally(() => tidyOrLeave(target));
  });
}

/** A change as its caller hears of it. Never rejects. */
export function changeSkills(
  target: SkillTarget,
  work: (room: string) => Promise<{ needsRestart: boolean; name?: string }>,
): Promise<BundleInstallResult> {
  return inWorkroom(target, work).then((done) => ({ success: true, ...done }), failed);
}

/** The marker, ready to be swapped in. */
export function stageMarker(home: string, marker: BundleMarker): Move {
  const staged = join(workroom(home), 'marker.json');
  safeWriteFile(staged, JSON.stringify(marker));
  return { path: markerPath(home, marker.name), staged };
}

/** At the start, before an engine reads what a killed run left half changed. */
export async function undoInterruptedSkillChanges(): Promise<void> {
  const profiles = await listProfileNames().catch((error) => {
    console.warn('[skills] the next changes must tidy up:', error.message);
    return ['default'];
  });
  async function tidyUp(target: SkillTarget): Promise<void> {
    await tidyOrLeave(target);
    remove(asideOf(target.home)).catch(() => {}); // The window doesn't wait for it, and there are other starts.
  }
  await Promise.all(profiles.map(skillTarget).map((target) => inTurn(target, () => tidyUp(target))));
}
