import { DEFAULT_MESSAGING_PLATFORM_TOOLSETS, TOOLSETS, type Toolset } from '../../../shared/engine/toolsets.ts';
import { t } from '../../../shared/i18n/index.ts';
import { fieldsOf } from '../../../shared/record.ts';
import type { YamlSession } from '../../shared-files/index.ts';
import { editConfig, readConfigDocument } from './config-file.ts';

const KEY = 'platform_toolsets';
/** The platform of the desktop's own chat. */
const DESKTOP = 'cli';

export const validatePlatformToolsetKey = (name: unknown) => typeof name === 'string' && /^[\w-]+$/.test(name);

/** The toolsets of each platform that has a list of its own, in ascending order. */
export function getPlatformToolsets(profile?: string | null): Record<string, string[]> {
  try {
    return platformToolsetsOf(readConfigDocument(profile)[KEY]);
  } catch (error) {
    console.warn('[toolsets] can not be read:', (error as Error).message);
    return {};
  }
}

/** What the desktop's chat may use: everything, until it has a list of its own. */
export const getToolsets = (locale: string, profile?: string | null): Toolset[] =>
  desktopToolsetsOf(getPlatformToolsets(profile), locale);

export function desktopToolsetsOf(lists: Record<string, string[]>, locale: string): Toolset[] {
  const enabled = lists[DESKTOP] ?? TOOLSETS;
  return TOOLSETS.map((key) => ({
    key,
    label: t(`tools.${key}.label`, locale),
    description: t(`tools.${key}.description`, locale),
    enabled: enabled.includes(key),
  }));
}

export const setToolsetEnabled = (toolset: string, enabled: boolean, profile?: string | null) =>
  setPlatformToolsetEnabled(DESKTOP, toolset, enabled, profile, TOOLSETS);

export const setMessagingPlatformToolsetEnabled = (
  platform: string,
  toolset: string,
  enabled: boolean,
  profile?: string | null,
) => setPlatformToolsetEnabled(platform, toolset, enabled, profile, DEFAULT_MESSAGING_PLATFORM_TOOLSETS);

/** True when `config.yaml` now says so. A platform without a list starts from `defaults`. */
function setPlatformToolsetEnabled(
  platform: string,
  toolset: string,
  enabled: boolean,
  profile?: string | null,
  defaults: readonly string[] = [],
): boolean {
  if (!validatePlatformToolsetKey(platform) || !validatePlatformToolsetKey(toolset)) return false;
  let hasFile = false;
  try {
    editConfig(profile, (config) => {
      hasFile = true;
      editToolset(config, platform, toolset, enabled, defaults);
    });
    return hasFile;
  } catch (error) {
    if (platform === DESKTOP) throw error; // its page says why
    console.warn('[toolsets] were not saved:', (error as Error).message);
    return false;
  }
}

/** From the value of `platform_toolsets`, wherever it was read. */
export function platformToolsetsOf(lists: unknown): Record<string, string[]> {
  const platforms = Object.entries(fieldsOf(lists));
  return Object.fromEntries(platforms.map(([platform, list]) => [platform, [...new Set(namesIn(list))].sort()]));
}

export const editDesktopToolset = (config: YamlSession, toolset: string, enabled: boolean) =>
  editToolset(config, DESKTOP, toolset, enabled, TOOLSETS);

export const editMessagingToolset = (config: YamlSession, platform: string, toolset: string, enabled: boolean) =>
  editToolset(config, platform, toolset, enabled, DEFAULT_MESSAGING_PLATFORM_TOOLSETS);

function editToolset(
  config: YamlSession,
  platform: string,
  toolset: string,
  enabled: boolean,
  defaults: readonly string[],
): void {
  const list = config.get([KEY, platform]);
  config.set([KEY, platform], withToolset(list === undefined ? defaults.toSorted() : namesIn(list), toolset, enabled));
}

/** The others keep their order, and with it their comments. */
function withToolset(names: readonly string[], toolset: string, enabled: boolean): readonly string[] {
  if (!enabled) return names.filter((name) => name !== toolset);
  if (names.includes(toolset)) return names;
  return names.toSpliced(names.findLastIndex((name) => name < toolset) + 1, 0, toolset);
}

const namesIn = (list: unknown): string[] => [list ?? []].flat().map(String);
