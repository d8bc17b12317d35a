/** How a change of skills ends. The words for the codes are `skills.failures` and `skills.problems`. */

export type SkillFailureCode =
  | 'archive-unsafe-entry'
  | 'archive-too-large'
  | 'archive-too-many-files'
  | 'archive-damaged'
  | 'archive-cancelled'
  | 'engine-missing'
  | 'bundle-invalid'
  | 'bundle-name-conflict'
  | 'bundle-name-invalid'
  | 'bundle-not-installed'
  | 'marker-damaged'
  | 'skill-name-invalid'
  | 'marker-layout-unknown'
  | 'marker-place-unknown'
  | 'uninstall-not-unique'
  | 'uninstall-in-bundle'
  | 'uninstall-not-owned'
  | 'plaza-unreachable'
  | 'plaza-blocked'
  | 'plaza-no-digest'
  | 'plaza-untrusted'
  | 'plaza-status'
  | 'plaza-download-failed'
  | 'plaza-digest-differs'
  | 'plaza-other-bundle'
  | 'plaza-skill-missing'
  | 'import-link'
  | 'import-not-skill'
  | 'import-encoding'
  | 'import-front-matter'
  | 'import-unnamed'
  | 'import-name-invalid'
  | 'skill-name-conflict'
  /** It brings `plugins`, and the user has to agree to them first. */
  | 'plugins-unconfirmed'
  | 'disk-full'
  /** The disk or `config.yaml` refused; `reason` has their words. */
  | 'system';

export type BundleProblemCode =
  | 'stray-entry'
  | 'no-manifest'
  | 'bad-name'
  | 'bad-version'
  | 'undeclared-skill'
  | 'absent-skill'
  | 'undeclared-plugin'
  | 'absent-plugin'
  | 'bad-skill-slug'
  | 'bad-plugin-slug'
  | 'no-skill-folder'
  | 'no-skill-file'
  | 'bad-front-matter'
  | 'bad-skill-name'
  | 'no-description'
  | 'no-plugin-file'
  | 'bad-plugin-file'
  | 'bad-plugin-kind'
  | 'no-plugin-code'
  | 'no-register';

export interface BundleProblem {
  code: BundleProblemCode;
  name?: string;
  kind?: string;
}

export interface SkillFailure {
  /** A `SkillFailureCode`; from an engine's command line, its own words. */
  error: string;
  values?: Record<string, string>;
  /** With "bundle-invalid". */
  problems?: BundleProblem[];
  /** With "plugins-unconfirmed". */
  plugins?: string[];
}

export type BundleInstallResult =
  { success: true; needsRestart: boolean; name?: string } | ({ success: false; needsRestart: false } & SkillFailure);

export type SkillCliResult = { success: true } | { success: false; error: string };

export interface BundleValidation {
  ok: boolean;
  errors: BundleProblem[];
  /** Why the archive couldn't even be looked into. */
  unpacking?: SkillFailure;
}

/** A request that needs every marker rejects with this, and the path of the one that can't be read. */
export const DAMAGED_MARKER = 'marker-damaged: ';
