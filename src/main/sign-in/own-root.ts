import { join } from 'node:path';
import { fetchMe, readPersistedSession } from '../accounts/index.ts';
import { parseEnv } from '../engine-files/index.ts';
import { enginePaths } from '../profile-paths/index.ts';
import { accountRootFor, ownerAccountId, readOwner, SESSION_FILE_NAME, sameDir } from '../roots/index.ts';
import { fileBytes } from '../shared-files/index.ts';

/** The account's installations as the service names them; undefined when it can't be asked. */
type AskInstalls = () => Promise<readonly string[] | undefined>;

export async function installsOf(token: string): ReturnType<AskInstalls> {
  const { ok, data } = await fetchMe(token);
  return ok ? (Array.isArray(data?.installs) ? data.installs : []) : undefined;
}

/**
 * The root that is this account's already, also when its owner file is damaged, exchanged or gone. For a proven sign-in
 * only. "undecided": a root may be theirs, but the service doesn't answer; a new one would hide it for ever.
 */
export async function findOwnRoot(
  installRoot: string,
  accountId: string,
  askInstalls: AskInstalls,
): Promise<{ root: string } | 'undecided' | null> {
  // The name says whose it is. Without any owner file it may only be left from a switch that failed.
  const named = accountRootFor(installRoot, accountId);
  if (readOwner(named) !== null) return { root: named };

  const owner = readOwner(installRoot);
  const claimant = ownerAccountId(owner);
  if (claimant === accountId) return { root: installRoot };
  // Somebody else's, unless they have a root of their own: then this is only a copy of its owner file.
  if (claimant && readOwner(accountRootFor(installRoot, claimant)) === null) return null;
  // Who may claim the open root is decided by other rules.
  if (owner === null && sameDir(installRoot, enginePaths.OSTREL_HOME)) return null;

  const sealed = readPersistedSession(join(installRoot, SESSION_FILE_NAME));
  const sealedFor = sealed.status === 'read' ? sealed.record.accountId : undefined;
  if (sealedFor) return sealedFor === accountId ? { root: installRoot } : null;

  // Each root has an id of its own, which only a sign-in to that root binds to an account.
  const id = parseEnv(textOf(join(installRoot, '.env'))).QUORVEL_INSTALL_ID?.trim();
  if (!id) return null;
  const installs = await askInstalls();
  if (!installs) return 'undecided';
  return installs.includes(id) ? { root: installRoot } : null;
}

/** Empty when it can't be read: without it there is no proof. */
function textOf(file: string): string {
  try {
    return fileBytes(file)?.toString() ?? '';
  } catch {
    return '';
  }
}
