/** The files of a profile that say what it runs and where it sends, by their place in its folder. */
export const TELLING_FILES = [
  'config.yaml',
  '.env',
  'models.json',
  'auth.json',
  'cron/jobs.json',
  'pairing.json',
] as const;
export type TellingFile = (typeof TELLING_FILES)[number];

/** More than people write, and little enough to be read while a window waits. */
export const MOST_TELLING_BYTES = 4 << 20;

/** What one profile holds of them, here or in an archive. */
export interface ProfileSettings {
  /** Null for a file that is too long to be read. */
  files: Partial<Record<TellingFile, Buffer | null>>;
  /** A digest of each plugin's files. */
  plugins: Record<string, string>;
}

/** Python makes these anew, and would run one that doesn't belong to its source. */
export const BYTECODE = '__pycache__';
