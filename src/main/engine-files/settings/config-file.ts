import { profilePaths } from '../../profile-paths/index.ts';
import {
  changeSharedFile,
  createCachedReader,
  EngineFileError,
  inYamlFile,
  isMapping,
  openYaml,
  parseNodes,
  scalarText,
  type YamlNode,
  type YamlSession,
} from '../../shared-files/index.ts';

/** The parsed `config.yaml`: nothing for a missing or empty one, and for one that the engine couldn't read either. */
export const readConfigFile = createCachedReader((text): YamlNode | undefined => {
  if (text === undefined) return undefined;
  try {
    return parseNodes(text, { repeatedKeys: true });
  } catch {
    // Half edited by hand, perhaps: it reads as empty until the user has finished, and no writer touches it.
    return undefined;
  }
});

export function readConfig(profile?: string | null): YamlNode | undefined {
  return readConfigFile(profilePaths(profile).configFile);
}

/** The whole `config.yaml` as the engine reads it; empty where `readConfig` gives nothing. Read-only. */
export function readConfigDocument(profile?: string | null): Readonly<Record<string, unknown>> {
  const value = readConfig(profile)?.value;
  return isMapping(value) ? value : {};
}

/** The scalar at a dotted key as text; null when there is none. */
export function getConfigValue(key: string, profile?: string | null): string | null {
  const path = key.split('.').filter(Boolean);
  return path.length > 0 ? (scalarText(readConfig(profile), path) ?? null) : null;
}

/**
 * The way to change a profile's `config.yaml`: any number of changes, one write. `edit` is asked again when somebody
 * else writes meanwhile, so it must be free of effects. A missing file is made only with `create`. True when the file
 * was written; an `EngineFileError` says why it was left as it is.
 */
export function editConfig(
  profile: string | null | undefined,
  edit: (config: YamlSession) => void,
  { create = false } = {},
): boolean {
  return changeConfig(profile, (text) => {
    if (text === undefined && !create) return undefined;
    const config = openYaml(text ?? '');
    edit(config);
    const edited = config.text();
    return edited === (text ?? '') ? undefined : edited;
  });
}

/** For a change in several stages, each of which is a session of its own. There is no text when there is no file. */
export function changeConfig(
  profile: string | null | undefined,
  edit: (text: string | undefined) => string | undefined,
): boolean {
  const file = profilePaths(profile).configFile;
  return inYamlFile(file, () => changeSharedFile(file, edit));
}

/** Writes the scalar at a dotted key. A missing file is made only with `create`, a mapping or list never replaced. */
export function setConfigValue(
  key: string,
  value: string | number | boolean,
  profile?: string | null,
  { create = false } = {},
): void {
  if (key.replaceAll('.', '') === '') return;
  editConfig(profile, (config) => editScalar(config, key, value, profilePaths(profile).configFile), { create });
}

/** `file` is named in the refusal to replace a mapping or list. */
export function editScalar(config: YamlSession, key: string, value: string | number | boolean, file: string): void {
  const old = config.get(key);
  if (Array.isArray(old) || isMapping(old)) throw new EngineFileError('yaml-no-scalar', { file, key });
  config.set(key, value);
}
