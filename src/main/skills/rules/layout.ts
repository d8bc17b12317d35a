/** Where things lie in a profile's home. */
import { isAbsolute, join, relative, sep } from 'node:path';

export const SKILL_FILE = 'SKILL.md';
export const MANIFEST_FILE = 'quorvel-bundle.json';
export const BUNDLES_DIR = '.quorvel-bundles';
/** The category of skills that were imported on their own. */
export const IMPORTED = 'imported';

export const skillsPath = (home: string, ...names: string[]) => join(home, 'skills', ...names);
export const pluginPath = (home: string, name: string) => join(home, 'plugins', name);
export const aliasPath = (home: string, bundle: string) => join(home, 'skill-bundles', `${bundle}.yaml`);
export const markerPath = (home: string, bundle: string) => join(home, BUNDLES_DIR, `${bundle}.json`);
export const importedMarkerName = (skill: string) => `${IMPORTED}-${skill}`;

/** Also true for the parent itself. */
export function pathIsInside(parent: string, child: string): boolean {
  const way = relative(parent, child);
  return way.split(sep)[0] !== '..' && !isAbsolute(way);
}
