/*
 * Gathers the folders that sessions of a remote engine are bound to, for use in deleting those
 * sessions. Both readers start from the target's own file and then look into the local stores of
 * the profiles, where older bindings may lie. They differ in what they do with such a binding: for
 * SSH it is added to the result, for HTTP it stops the call. Whatever can't be listed or opened
 * raises the same error instead of counting as empty.
 */
import { type Dirent, readdirSync } from 'node:fs';
import { enginePaths, isValidNamedProfileName, profilePaths } from '../../profile-paths/index.ts';
import { openDatabase } from '../store.ts';
import { readSessionContextFolders } from './folder-table.ts';
import type { SessionFolderScope } from './reservations.ts';
import { readTargetFolders } from './target-folders.ts';
import { isOwnFile } from './target-store.ts';

/** Every folder that conversations of an SSH engine are known to have, in today's file and in those of old releases. */
export function readSshSessionContextFolders(
  sessionIds: readonly string[],
  scope: SessionFolderScope,
): Map<string, Set<string>> {
  const folders = new Map<string, Set<string>>();
  if (sessionIds.length === 0) return folders;
  const sources = [
    readTargetFolders(sessionIds, `target-${scope.key}.db`, 'ssh'),
    readTargetFolders(sessionIds, `profile-${scope.profile}.db`, 'ssh'),
    ...legacySessionFolderProfiles(scope.profile).map((profile) => readLegacyProfileFolders(sessionIds, profile)),
  ];
  // Pairs are joined one by one, since merging the maps would let a later source replace an
  // earlier folder. With `/now` in the target file and `/then` in a local store, the session gets
  // both. A cleared folder is an empty text and adds nothing.
  for (const [id, folder] of sources.flatMap((source) => [...source])) {
    if (folder) folders.set(id, (folders.get(id) ?? new Set()).add(folder));
  }
  return folders;
}

/** Refuses when an old release bound one of them in a local store: of which engine it was can't be told any more. */
export function readHttpSessionContextFolders(
  sessionIds: readonly string[],
  scope: SessionFolderScope,
): Map<string, string> {
  const folders = readTargetFolders(sessionIds, `target-${scope.key}.db`, 'http');
  // `has` rather than `get`, because a cleared folder is stored as an empty text and still settles
  // the session; older local rows no longer matter for it.
  const unresolved = sessionIds.filter((id) => !folders.has(id));
  const isAmbiguous =
    unresolved.length > 0 &&
    legacySessionFolderProfiles(scope.profile).some(
      (profile) => readLegacyProfileFolders(unresolved, profile).size > 0,
    );
  if (isAmbiguous) throw unavailable();
  return folders;
}

function readLegacyProfileFolders(sessionIds: readonly string[], profile: string): Map<string, string> {
  const path = profilePaths(profile).stateDb;
  if (!isOwnFile(path)) return new Map();
  const db = openOrRefuse(path);
  try {
    // Under `strict` a blank value throws, where it would otherwise pass as a session without a
    // usable folder.
    return readSessionContextFolders(db, sessionIds, { strict: true });
  } finally {
    db.close();
  }
}

function legacySessionFolderProfiles(profile: string): string[] {
  const named = readProfileEntries().filter((entry) => isValidNamedProfileName(entry.name));
  // A link is not a directory to `isDirectory`, so without this check its store would be passed
  // over in silence.
  if (named.some((entry) => entry.isSymbolicLink())) throw unavailable();
  const names = named.filter((entry) => entry.isDirectory()).map((entry) => entry.name);
  // The set drops doubles: `work` with a folder of that name gives `default` and `work` once each.
  return [...new Set(['default', profile, ...names])];
}

function readProfileEntries(): Dirent[] {
  try {
    return readdirSync(enginePaths.PROFILES_DIR, { withFileTypes: true });
  } catch (error) {
    // Without the folder there are no named profiles; after any other failure the list is unknown.
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw unavailable();
  }
}

function openOrRefuse(path: string) {
  try {
    return openDatabase(path, 'ro');
  } catch {
    throw unavailable(); // What it binds is unknown, so nothing may be deleted.
  }
}

const unavailable = () => new Error('session-deletion-ownership-unavailable');
