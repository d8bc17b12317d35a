import { join } from 'node:path';
import { SKILL_FAILURES, type SkillFailureCode } from '../../../shared/boxes/snapshot.ts';
import { isRecord } from '../../../shared/record.ts';
import type { FileTree } from '../../archives/index.ts';
import { connectedBox, readManifest, type StoredManifest } from '../../box-manifest/index.ts';
import { isRealFolder } from '../disk.ts';
import { check, isDate, isDigest, isOneOf, isSha256, isSkillId, isVersion } from '../wire/fields.ts';

export interface SharedSkillEntry {
  id: string;
  version: string;
  boxSerialNumber: string;
  /** As its `SKILL.md` has it: the engine counts its use under this name. */
  name: string;
  /** Of the archive. */
  sha256: string;
  files: FileTree;
}

export interface SkillInstallResult {
  id: string;
  attemptedVersion: string;
  status: 'failed';
  code: SkillFailureCode;
  observedAt: string;
}

export interface SharedSkillState {
  observedAt: string;
  installed: SharedSkillEntry[];
  /** The skills that the last synchronisation couldn't install. */
  installResults: SkillInstallResult[];
}

/** What a usage report says of the shared skills. */
export interface SharedSkillSnapshot extends Omit<SharedSkillState, 'installed'> {
  serial: string;
  installed: { id: string; version: string }[];
}

const INVALID = 'manifest-invalid';

/** Holds a folder for each shared skill, named by its id. The engine finds it through `skills.external_dirs`. */
export const skillsFolder = (root: string) => join(root, 'managed-skills');

/** Nothing where no skills were ever synchronised. Throws "manifest-invalid". */
export function readState({ sharedSkills: state }: StoredManifest): SharedSkillState | undefined {
  if (state === undefined) return undefined;
  check(isRecord(state) && typeof state.observedAt === 'string' && Array.isArray(state.installResults), INVALID);
  const { installed } = state;
  check(Array.isArray(installed) && installed.every(isEntry), INVALID);
  check(new Set(installed.map(({ id }) => id)).size === installed.length, INVALID);
  return state as unknown as SharedSkillState;
}

function isEntry(entry: unknown): entry is SharedSkillEntry {
  if (!isRecord(entry) || !isRecord(entry.files)) return false;
  const { id, version, boxSerialNumber, name, sha256, files } = entry;
  const isNamed = isSkillId(id) && typeof name === 'string' && typeof boxSerialNumber === 'string';
  return (
    isNamed && isVersion(version) && isSha256(sha256) && 'SKILL.md' in files && Object.values(files).every(isDigest)
  );
}

export function readSharedSkillList(root: string): Omit<SharedSkillEntry, 'sha256' | 'files'>[] {
  const installed = readState(readManifest(root))?.installed ?? [];
  return installed.map(({ id, name, version, boxSerialNumber }) => ({ id, name, version, boxSerialNumber }));
}

/** Nothing unless the data root is connected to this box and has synchronised its skills. */
export function readSharedSkillSnapshot(root: string, serial: string): SharedSkillSnapshot | undefined {
  const manifest = readManifest(root);
  const state = readState(manifest);
  if (!state || connectedBox(manifest)?.serialNumber !== serial) return undefined;
  check(isDate(state.observedAt) && state.installed.every((it) => it.boxSerialNumber === serial), INVALID);
  const installed = state.installed.map(({ id, version }) => ({ id, version }));
  return { serial, observedAt: state.observedAt, installed, installResults: state.installResults.map(checkedResult) };
}

function checkedResult(result: unknown): SkillInstallResult {
  check(isRecord(result), INVALID);
  const { id, attemptedVersion, status, code, observedAt } = result;
  check(isSkillId(id) && isVersion(attemptedVersion) && status === 'failed' && isDate(observedAt), INVALID);
  check(isOneOf(SKILL_FAILURES, code), INVALID);
  return { id, attemptedVersion, status, code, observedAt };
}

/** Whether at least one of these skills lies on the disk. */
export function hasSharedSkillDirectory(root: string, installed: readonly { id: string }[]): boolean {
  const folder = skillsFolder(root);
  try {
    return (
      [root, folder].every(isRealFolder) && installed.some(({ id }) => isSkillId(id) && isRealFolder(join(folder, id)))
    );
  } catch {
    // What can't be looked at, the engine can't load either.
    return false;
  }
}
