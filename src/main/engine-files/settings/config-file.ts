import { profilePaths } from '../paths/profile-home.ts';
import { createCachedReader } from '../writing/cached-read.ts';
import { changeSharedFile } from '../writing/shared-file.ts';
import { isMapping, parseYaml } from '../yaml/document.ts';
import { editYamlNode } from '../yaml/edit.ts';
import { atPath, parseNodes, type YamlNode, type YamlPath } from '../yaml/nodes.ts';
import { renderInline } from '../yaml/render.ts';
import { replaceYamlScalar, scalarText } from '../yaml/scalars.ts';

/** The parsed `config.yaml`: nothing for a missing or empty one, and for one that the engine couldn't read either. */
const read = createCachedReader((text): YamlNode | undefined => {
  if (text === undefined) return undefined;
  try {
    return parseNodes(text, { repeatedKeys: true });
  } catch {
    // Half edited by hand, perhaps: it reads as empty until the user has finished, and no writer touches it.
    return undefined;
  }
});

export function readConfig(profile?: string | null): YamlNode | undefined {
  return read(profilePaths(profile).configFile);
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
 * Changes the profile's `config.yaml`. The edit gets a text that parses (nothing when there is no file) and must come
 * from the node editor, which proves each of its steps. True when the file was written.
 */
export function changeConfig(
  profile: string | null | undefined,
  edit: (text: string | undefined) => string | undefined,
): boolean {
  return changeSharedFile(profilePaths(profile).configFile, (text) => {
    if (text !== undefined) parsedConfig(text);
    return edit(text);
  });
}

export function setConfigValue(key: string, value: string, profile?: string | null): void {
  writeConfigScalar(key, renderInline(value), profile);
}

export function setConfigNumber(key: string, value: number, profile?: string | null): void {
  writeConfigScalar(key, String(value), profile);
}

export function setConfigBoolean(key: string, value: boolean, profile?: string | null): void {
  writeConfigScalar(key, String(value), profile);
}

/** Writes a piece of YAML as the scalar at a dotted key. A missing file isn't made, a mapping or list never replaced. */
export function writeConfigScalar(key: string, literal: string, profile?: string | null): void {
  const path = key.split('.').filter(Boolean);
  if (path.length === 0) return;
  changeConfig(profile, (text) => (text === undefined ? undefined : withScalar(text, path, literal)));
}

function withScalar(text: string, path: YamlPath, literal: string): string {
  const root = parseNodes(text);
  const isOpen = path.every((_, depth) => {
    const above = atPath(root, path.slice(0, depth));
    return !above || above.value === null || above.kind === 'mapping';
  });
  const target = atPath(root, path);
  if (!isOpen || (target && target.kind !== 'scalar' && target.value !== null)) {
    throw new Error('配置目标不是可替换标量，原件已保留');
  }
  return replaceYamlScalar(text, path, literal) ?? editYamlNode(text, path, parseYaml(literal).value);
}

/** What a `config.yaml` holds. The reader's own words for a fault quote the lines around it, and so perhaps a key. */
export function parsedConfig(text: string): unknown {
  try {
    return parseYaml(text).value;
  } catch (cause) {
    throw new Error('配置 YAML 无法解析，原件已保留', { cause });
  }
}
