import { lstatSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { profileHome } from '../../profile-paths/index.ts';
import { openDatabase, type Store } from '../store.ts';
import type { RemoteKind, SessionFolderScope } from './reservations.ts';

export const targetFile = (scope: SessionFolderScope): string => `target-${scope.key}.db`;

const targetDirectory = (kind: RemoteKind): string => join(profileHome(), 'desktop', `${kind}-session-folders`);

export const targetExists = (file: string, kind: RemoteKind): boolean => isOwnFile(join(targetDirectory(kind), file));

/** What this computer keeps of a remote engine. Null when it is to be read and doesn't exist. Close it after use. */
export function openTargetStore(file: string, readOnly: boolean, kind: RemoteKind): Store | null {
  const exists = targetExists(file, kind);
  if (readOnly && !exists) return null;
  if (!readOnly) mkdirSync(targetDirectory(kind), { recursive: true, mode: 0o700 });
  return openDatabase(join(targetDirectory(kind), file), readOnly ? 'ro' : 'rwc');
}

/** False when nothing is there. Anything but a file, a link included, may lead to somebody else's data. */
export function isOwnFile(path: string): boolean {
  const stat = lstatSync(path, { throwIfNoEntry: false });
  if (stat && !stat.isFile()) throw new Error('session-deletion-ownership-unavailable');
  return stat !== undefined;
}
