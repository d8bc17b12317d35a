import { join, resolve } from 'node:path';
import { listOf } from '../../../shared/record.ts';
import { manifestFile, parseManifest } from '../../box-manifest/index.ts';
import { readConfigDocument } from '../../engine-files/index.ts';
import { createCachedReader, isMapping } from '../../shared-files/index.ts';
import { isRealFolder } from '../disk.ts';
import { readState, type SharedSkillEntry, skillsFolder } from './state.ts';

/** The pages ask twice a second. */
const readInstalled = createCachedReader(
  (text) => readState(parseManifest(text === undefined ? undefined : Buffer.from(text)))?.installed ?? [],
);

/** The shared skills that an engine of this profile finds on the disk, whatever became of the last synchronisation. */
export function loadedSharedSkills(root: string, profile: string): SharedSkillEntry[] {
  const { skills } = readConfigDocument(profile);
  const folders = listOf(isMapping(skills) ? skills.external_dirs : undefined);
  const folder = skillsFolder(root);
  if (!folders.some((listed) => typeof listed === 'string' && resolve(listed) === resolve(folder))) return [];
  return readInstalled(manifestFile(root)).filter(({ id }) => isRealFolder(join(folder, id)));
}
