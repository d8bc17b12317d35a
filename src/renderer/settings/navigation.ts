/*
 * Defines the sections of the settings and turns a caller's name for one into a valid id. The
 * table is the one source: the type of the ids, the check for cloud sections and the lookup all
 * derive from it.
 */
import type { IconName } from '../ui/index.ts';

interface SettingsNavEntry {
  group: 'general' | 'ostrel';
  id: string;
  labelKey: string;
  icon: IconName;
  /** Only the online edition has it. */
  cloud?: true;
}

/** The sections, in the order of the navigation. */
export const SETTINGS_NAV = [
  { group: 'general', id: 'appearance', labelKey: 'settings.nav.appearance', icon: 'theme' },
  { group: 'general', id: 'language', labelKey: 'settings.nav.language', icon: 'globe' },
  { group: 'general', id: 'privacy', labelKey: 'settings.nav.privacy', icon: 'shield' },
  { group: 'general', id: 'connection', labelKey: 'settings.nav.connection', icon: 'plug' },
  { group: 'general', id: 'box', labelKey: 'settings.nav.intranet', icon: 'server' },
  { group: 'general', id: 'data', labelKey: 'settings.nav.data', icon: 'data' },
  { group: 'general', id: 'account', labelKey: 'settings.nav.account', icon: 'user', cloud: true },
  { group: 'general', id: 'organization', labelKey: 'settings.nav.organization', icon: 'building', cloud: true },
  { group: 'ostrel', id: 'about', labelKey: 'settings.nav.about', icon: 'info' },
  { group: 'ostrel', id: 'community', labelKey: 'settings.nav.community', icon: 'people' },
  { group: 'ostrel', id: 'logs', labelKey: 'settings.nav.logs', icon: 'log' },
] as const satisfies SettingsNavEntry[];

export const NAV_GROUP_ORDER = [
  { id: 'general', labelKey: 'settings.nav.groups.general' },
  { id: 'ostrel', labelKey: 'settings.nav.groups.ostrel' },
] as const;

/**
 * Derived from the table, so a new entry there extends the type by itself.
 */
export type SettingsSection = (typeof SETTINGS_NAV)[number]['id'];

/** Other names under which callers know a section. */
const ALIASES: Record<string, string> = {
  ostrelagent: 'about',
  'backend-diagnostics': 'about',
  network: 'connection',
  intranet: 'box',
  notices: 'box',
};

/**
 * Expects an id, not an alias: "account" gives true, "box" and unknown names give false.
 */
export const needsCloud = (section: string) => SETTINGS_NAV.some((entry) => entry.id === section && 'cloud' in entry);

/** The section that a caller means; appearance for none, and for one that there isn't. */
export function resolveSection(name: unknown): SettingsSection {
  // Case and outer spaces don't count: " Intranet " becomes "intranet", which the aliases turn
  // into "box".
  const text = typeof name === 'string' ? name.trim().toLowerCase() : '';
  // Only the table's own keys count; a plain lookup of "constructor" would find what objects
  // inherit.
  const id = Object.hasOwn(ALIASES, text) ? ALIASES[text] : text;
  return SETTINGS_NAV.find((entry) => entry.id === id)?.id ?? 'appearance';
}
