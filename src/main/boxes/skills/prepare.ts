import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { moveWhenFree, whenFree } from '../../../platform/files/index.ts';
import type { SkillFailureCode } from '../../../shared/boxes/snapshot.ts';
import { directory, extractZip, tree, treeDigest } from '../../archives/index.ts';
import { readManifest } from '../../box-manifest/index.ts';
import type { WaitFor } from '../beside.ts';
import { checkFoldersIfThere, flushTree, removeScratch } from '../disk.ts';
import { type Artifact, knowsBoxes } from '../distribution.ts';
import { sameJson } from '../same-json.ts';
import { downloadArchive } from '../wire/download.ts';
import { check, isDeviceId } from '../wire/fields.ts';
import { downloadLimitMs, withTimeLimit } from '../wire/http.ts';
import type { OddEntry } from '../wire/odd-entries.ts';
import { addressOfOrigin, MAX_EXPANSION, older } from '../wire/protocol.ts';
import { type BoxSkill, readSkills, validateSkillManifest } from '../wire/skill-manifest.ts';
import { skillName } from './front-matter.ts';
import { readState, type SharedSkillEntry, type SharedSkillState, skillsFolder } from './state.ts';
import { newStageName, type SkillMove, type SkillUpdate, skillPlaces, stageFolder, treeHash } from './update.ts';

/** A slow one holds up only itself. */
const FETCHED_TOGETHER = 4;

interface SkillSyncRequest {
  artifact: Artifact;
  identityRoot: string;
  /** The box's origin. */
  boxAddress: string;
  deviceId: string;
  boxSerialNumber: string;
  clientVersion: string;
  manifest: unknown;
  signal?: AbortSignal;
  current: () => boolean;
  /** What isn't whole in time is put off. */
  waitFor: WaitFor;
}

type Preparation = SkillSyncRequest & { address: string; stage: string };

/**
 * Brings the new and changed skills into a stage of their own; nothing that the engine reads changes. One skill's
 * failure is recorded in the update. Rejects, and leaves no stage, when it is cancelled or a folder isn't ours.
 */
export async function prepareSkillSync(request: SkillSyncRequest): Promise<SkillUpdate> {
  const { identityRoot: root, manifest } = request;
  const current = () => request.current() && !request.signal?.aborted;
  check(knowsBoxes(request.artifact) && current(), 'disabled');
  validateSkillManifest(manifest, request.boxSerialNumber);
  const address = addressOfOrigin(request.boxAddress);
  check(address && isDeviceId(request.deviceId), 'box-address-invalid');
  await directory(root);
  checkFoldersIfThere(skillsFolder(root));

  const stage = newStageName();
  try {
    const { usable, odd } = readSkills(manifest);
    return await prepare({ ...request, current, address, stage }, usable, odd);
  } catch (error) {
    await removeScratch(stageFolder(root, stage));
    throw error;
  }
}

async function prepare(preparation: Preparation, skills: BoxSkill[], odd: OddEntry[]): Promise<SkillUpdate> {
  const { identityRoot: root, stage, boxSerialNumber, current } = preparation;
  const prior = readState(readManifest(root));
  const next: SharedSkillState = { observedAt: new Date().toISOString(), installed: [], installResults: [] };
  const moves: SkillMove[] = [];
  const onDisk = (id: string) => treeHash(skillPlaces(root, stage, id).installed);

  /** Folders that stand in their way, and are somebody else's. */
  const blocked = new Set<string>();
  const found = new Map<string, { previous?: SharedSkillEntry | undefined; before: string | null; isSame: boolean }>();
  for (const { id, version, sha256 } of skills) {
    check(current(), 'cancelled');
    const previous = prior?.installed.find((entry) => entry.id === id);
    const before = await onDisk(id);
    if (before && !previous) blocked.add(id);
    const isPublished =
      previous?.boxSerialNumber === boxSerialNumber && previous.version === version && previous.sha256 === sha256;
    found.set(id, { previous, before, isSame: isPublished && before === treeDigest(previous.files) });
  }
  const wanted = skills.filter(({ id }) => !found.get(id)?.isSame && !blocked.has(id));
  const fetched = await fetchSkills(preparation, wanted);
  check(current(), 'cancelled');
  const isUnfinished = wanted.some(({ id }) => !fetched.has(id));

  for (const { id, version } of skills) {
    const { previous, before = null, isSame = false } = found.get(id) ?? {};
    const skill = blocked.has(id) ? 'unpack-failed' : fetched.get(id);
    if (typeof skill === 'object') {
      next.installed.push(skill);
      moves.push({ id, before, after: treeDigest(skill.files) });
      continue;
    }
    if (previous && (isSame || before)) next.installed.push(previous);
    if (!isSame) await removeScratch(skillPlaces(root, stage, id).incoming);
    const { observedAt } = next;
    if (skill) next.installResults.push({ id, attemptedVersion: version, status: 'failed', code: skill, observedAt });
  }

  for (const previous of prior?.installed ?? []) {
    const { id } = previous;
    if (skills.some((skill) => skill.id === id)) continue;
    const isOdd = previous.boxSerialNumber === boxSerialNumber && odd.some(({ key }) => key === id);
    if (isOdd) next.installed.push(previous);
    else moves.push({ id, before: await onDisk(id), after: null });
  }
  // A synchronisation that finds nothing new writes nothing.
  if (prior && sameJson([prior.installed, prior.installResults], [next.installed, next.installResults]))
    next.observedAt = prior.observedAt;
  if (moves.length > 0) await mkdir(stageFolder(root, stage), { recursive: true, mode: 0o700 });
  return { stage, expectedState: JSON.stringify(prior ?? null), next, moves, ...(isUnfinished && { isUnfinished }) };
}

/** What became of each; nothing of those that were put off. */
async function fetchSkills(preparation: Preparation, skills: BoxSkill[]) {
  const { identityRoot: root, stage, address, boxSerialNumber, waitFor } = preparation;
  const results = await Promise.all(
    skills.map((skill) =>
      waitFor(JSON.stringify([address, boxSerialNumber, skill]), (signal) =>
        whenOneIsDone(() => fetchSkill(preparation, skill, signal)),
      ),
    ),
  );
  const fetched = new Map<string, SharedSkillEntry | SkillFailureCode>();
  for (const [index, { id }] of skills.entries()) {
    const result = results[index];
    if (typeof result === 'object') {
      await mkdir(stageFolder(root, stage), { recursive: true, mode: 0o700 });
      await moveWhenFree(skillPlaces(root, result.stage, id).incoming, skillPlaces(root, stage, id).incoming);
      await removeScratch(stageFolder(root, result.stage));
    }
    if (result) fetched.set(id, typeof result === 'object' ? result.skill : result);
  }
  return fetched;
}

let free = FETCHED_TOGETHER;
const queue: (() => void)[] = [];

async function whenOneIsDone<T>(work: () => Promise<T>): Promise<T> {
  if (free > 0) free -= 1;
  else await new Promise<void>((resolve) => queue.push(resolve));
  try {
    return await work();
  } finally {
    const next = queue.shift();
    if (next) next();
    else free += 1;
  }
}

/** Into a stage of its own, since it may outlast the update that asked for it. Never rejects. */
async function fetchSkill(
  { identityRoot: root, address, deviceId, boxSerialNumber, clientVersion }: Preparation,
  { id, version, sha256, size, url: path, minClientVersion }: BoxSkill,
  signal: AbortSignal,
): Promise<{ stage: string; skill: SharedSkillEntry } | SkillFailureCode> {
  const stage = newStageName();
  const file = join(stageFolder(root, stage), `${id}.zip`);
  const { incoming } = skillPlaces(root, stage, id);
  let isWhole = false;
  try {
    if (older(clientVersion, minClientVersion)) return 'incompatible-client';
    await mkdir(incoming, { recursive: true, mode: 0o700 });
    const wanted = { address, path, deviceId, bytes: size, sha256, file, current: () => !signal.aborted };
    const isGenuine = await withTimeLimit(signal, downloadLimitMs(size), (timed) =>
      downloadArchive({ ...wanted, signal: timed }),
    );
    if (!isGenuine) return 'sha256-mismatch';
    await extractZip(file, incoming, { maxBytes: MAX_EXPANSION * size, signal });
    const files = await tree(incoming, MAX_EXPANSION * size);
    check(files['SKILL.md'], 'skill-file-missing');
    const name = skillName(await whenFree(() => readFile(join(incoming, 'SKILL.md'), 'utf8')));
    await flushTree(incoming, files);
    isWhole = true;
    return { stage, skill: { id, version, boxSerialNumber, name, sha256, files } };
  } catch {
    // The box knows one code for all else that may be wrong with a download or an archive.
    return 'unpack-failed';
  } finally {
    await removeScratch(isWhole ? file : stageFolder(root, stage));
  }
}
