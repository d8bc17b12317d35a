import type { BundleInstallResult, BundleValidation, SkillCliResult } from '../../shared/skills/outcomes.ts';
import type {
  BundleDetail,
  BundleMarker,
  InstalledSkill,
  PlazaCatalog,
  PlazaEntry,
  ShippedSkill,
  SkillCatalogEntry,
} from '../../shared/skills/records.ts';
import { call } from '../channel.ts';

/**
 * `revision` is the connection's `identityRevision` as the page read it. `plugins` are those that the user has agreed to:
 * whatever brings another one is refused with "plugins-unconfirmed", and nothing is installed.
 */
export const skillChannels = {
  'list-installed-skills': call<[profile?: string, revision?: string], InstalledSkill[]>(),
  'list-bundled-skills': call<[revision?: string], ShippedSkill[]>(),
  'get-skill-content': call<[path: string, revision?: string, profile?: string], string>(),
  'install-skill': call<[identifier: string, profile?: string, revision?: string], SkillCliResult>(),
  'uninstall-skill': call<[name: string, profile?: string, revision?: string], BundleInstallResult | SkillCliResult>(),
  'skill-catalog': call<[profile?: string], SkillCatalogEntry[]>(),
  'skill-import': call<[path: string, profile?: string, plugins?: string[]], BundleInstallResult>(),
  'skill-pick': call<[kind: 'file' | 'directory'], string>(),
  'bundle-install': call<[archive: string, profile?: string, plugins?: string[]], BundleInstallResult>(),
  'bundle-uninstall': call<[name: string, profile?: string], BundleInstallResult>(),
  'bundle-list': call<[profile?: string], BundleMarker[]>(),
  'bundle-detail': call<[name: string, profile?: string], BundleDetail | null>(),
  'bundle-validate': call<[archive: string], BundleValidation>(),
  'bundle-pick': call<[], string>(),
  'plaza-catalog': call<[profile?: string], PlazaCatalog>(),
  'plaza-install': call<[entry: PlazaEntry, profile?: string, plugins?: string[]], BundleInstallResult>(),
};
