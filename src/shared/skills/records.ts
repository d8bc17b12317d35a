export interface InstalledSkill {
  name: string;
  /** The folder above the skill's own. */
  category: string;
  description: string;
  path: string;
  version: string;
  displayName?: string;
  publisher?: string;
}

/** One that comes with the engine. */
export interface ShippedSkill extends Pick<InstalledSkill, 'name' | 'description' | 'category'> {
  source: 'bundled';
  installed: false;
}

export type SkillSourceKind = 'plaza' | 'imported' | 'builtin' | 'local' | 'bundle';

export interface SkillCatalogEntry extends InstalledSkill {
  sourceKind: SkillSourceKind;
  /** Of the one bundle that owns the skill. */
  bundleName?: string;
  hasPlugins: boolean;
}

export interface BundleManifest {
  name: string;
  version: string;
  displayName?: string;
  publisher?: string;
  description?: string;
  skills: string[];
  plugins: string[];
  needsRestart?: boolean;
}

export type BundleSource = 'user' | 'plaza-skill' | 'factory' | 'imported-skill';

/** What a bundle brought. Nothing is replaced or removed that no marker lists. */
export interface BundleMarker extends BundleManifest {
  source: BundleSource;
  skillLayouts?: Record<string, 'namespaced' | 'composite'>;
  /** What came in each composite folder, where users put skills too. Without it the whole folder is the bundle's. */
  skillMembers?: Record<string, string[]>;
  /** False when the bundle brought no alias file, so that one of its name is somebody else's. */
  alias?: boolean;
  /** All that came in its folders, from the profile's on. Without it what a new version lacks counts as the user's. */
  files?: string[];
  /** Of these files as they came. One without it counts as unchanged. */
  digests?: Record<string, string>;
}

/** The marketplace and the import keep a marker for each single skill; to the user those are no bundles. */
export const isSingleSkill = ({ source }: Pick<BundleMarker, 'source'>) =>
  source === 'plaza-skill' || source === 'imported-skill';

export interface BundleDetail extends Omit<BundleManifest, 'skills' | 'plugins' | 'needsRestart'> {
  source: BundleSource;
  skills: { slug: string; name: string; description: string }[];
  plugins: { name: string; description?: string }[];
}

export interface PlazaEntry {
  name: string;
  version: string;
  description: string;
  displayName?: string;
  publisher?: string;
  category?: string;
  url: string;
  sha256?: string;
}

export interface PlazaCatalogItem extends PlazaEntry {
  installed: boolean;
  installedVersion?: string;
  updateAvailable: boolean;
  /** Its name or its place is taken by something that didn't come from the marketplace. */
  installBlocked?: true;
}

export interface PlazaCatalog {
  items: PlazaCatalogItem[];
  error?: 'plaza-unreachable';
}
