import { enginePaths } from '../../profile-paths/index.ts';

/** Where the folders of one remote engine's conversations are kept; `key` names the engine and its profile. */
export interface SessionFolderScope {
  key: string;
  profile: string;
}

export type RemoteKind = 'ssh' | 'http';

/** Sessions whose folders a running deletion holds: engine home → target → session ids. */
const reservedFolders = new Map<string, Map<string, Set<string>>>();

const targetKey = (scope: SessionFolderScope, kind: RemoteKind): string =>
  kind === 'http' ? `http:${scope.key}` : scope.key;

/**
 * Refuses a change of a folder that a running deletion holds. Without a scope it asks for the local store, which also
 * holds what earlier releases kept there for SSH engines.
 */
export function assertFolderWritable(sessionId: string, scope?: SessionFolderScope, kind: RemoteKind = 'ssh'): void {
  const targets = reservedFolders.get(enginePaths.OSTREL_HOME) ?? new Map<string, Set<string>>();
  const held = scope
    ? targets.get(targetKey(scope, kind))?.has(sessionId)
    : [...targets].some(([key, ids]) => !key.startsWith('http:') && ids.has(sessionId));
  if (held) throw new Error('session-deletion-in-progress');
}

/** Holds the folders of these sessions until the returned function is called. */
export function lockSessionContextFolders(
  scope: SessionFolderScope,
  sessionIds: readonly string[],
  kind: RemoteKind,
): () => void {
  for (const id of sessionIds) assertFolderWritable(id, scope, kind);
  const home = enginePaths.OSTREL_HOME;
  const key = targetKey(scope, kind);
  const targets = reservedFolders.get(home) ?? new Map<string, Set<string>>();
  const held = targets.get(key) ?? new Set<string>();
  reservedFolders.set(home, targets.set(key, held));
  for (const id of sessionIds) held.add(id);
  return () => {
    for (const id of sessionIds) held.delete(id);
    if (held.size === 0) targets.delete(key);
    if (targets.size === 0) reservedFolders.delete(home);
  };
}
