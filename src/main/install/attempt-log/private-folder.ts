import { lstatSync, mkdirSync, mkdtempSync, readdirSync, realpathSync, rmSync, type Stats } from 'node:fs';
import { join } from 'node:path';

const MOST_ATTEMPTS = 32;

/** Why the log can't be kept, in one word that may be shown. */
export class PrivateLogFailure extends Error {
  readonly cause: string;
  constructor(cause: string) {
    super('private-log-incomplete');
    this.cause = cause;
  }
}

export interface AttemptFolders {
  logRoot: string;
  all: string;
  attempt: string;
  /** The folder of all attempts, or one above it, didn't exist before. */
  created: boolean;
}

/** Makes a folder for one attempt. Outside of Windows it is proved that nobody else can look inside. */
export function makeAttemptFolder(logRoot: string, platform: NodeJS.Platform): AttemptFolders {
  const all = join(logRoot, 'backend-installs');
  const created = mkdirSync(all, { recursive: true, mode: 0o700 }) !== undefined;
  requirePrivate(lstatSync(all), platform);
  dropOldestAttempts(all);
  const attempt = mkdtempSync(join(all, 'attempt-'));
  requirePrivate(lstatSync(attempt), platform);
  return { logRoot, all, attempt, created };
}

/** Makes room for one more. */
function dropOldestAttempts(all: string): void {
  const newestFirst = readdirSync(all)
    .filter((name) => name.startsWith('attempt-'))
    .map((name) => ({ path: join(all, name), time: lstatSync(join(all, name)).mtimeMs }))
    .sort((a, b) => b.time - a.time);
  for (const { path } of newestFirst.slice(MOST_ATTEMPTS - 1)) rmSync(path, { recursive: true, force: true });
}

function requirePrivate(folder: Stats, platform: NodeJS.Platform): void {
  const ours = platform === 'win32' || ((folder.mode & 0o077) === 0 && folder.uid === process.getuid?.());
  if (!folder.isDirectory() || !ours) throw new PrivateLogFailure('log-io');
}

/** Tells whether a folder is still the same one. The status time counts only where nobody changes permissions. */
export function folderIdentity(path: string, statusTime: boolean): string {
  const found = lstatSync(path, { bigint: true, throwIfNoEntry: false });
  if (!found?.isDirectory() || found.ino <= 0n || found.birthtimeNs <= 0n)
    throw new PrivateLogFailure('log-object-unverified');
  const { dev, ino, birthtimeNs, mtimeNs, ctimeNs } = found;
  return [realpathSync(path), dev, ino, birthtimeNs, mtimeNs, statusTime ? ctimeNs : 0n].join('|');
}
