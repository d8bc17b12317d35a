import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { fetchMe, readPersistedSession } from '../accounts/index.ts';
import { parseEnv } from '../engine-files/index.ts';
import { enginePaths } from '../profile-paths/index.ts';
import { accountRootFor, ownerAccountId, readOwner, SESSION_FILE_NAME, sameDir } from '../roots/index.ts';
import { fileBytes } from '../shared-files/index.ts';

/** The account's installations as the service names them; undefined when it can't be asked. */
type AskInstalls = () => Promise<readonly string[] | undefined>;

export async function installsOf(token: string): ReturnType<AskInstalls> {
  const { ok, data } = await fetchMe(token);
  return ok ? (data?.installs ?? []) : undefined;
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
  const isNamed = readOwner(named) !== null;
  if (isNamed && !mayHideAnother(named, accountId)) return { root: named };

  const rounded = await findRoundedRoot(accountId, (id) => [accountRootFor(installRoot, id), installRoot], askInstalls);
  if (rounded || isNamed) return rounded ?? { root: named };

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

  return provenByInstall(installRoot, askInstalls);
}

/**
 * Earlier versions read a long id as a number, and gave the account's roots to what came out. Two accounts can share
 * that, so the root must be one of this account's installations. `rootsOf` tells where such a root would lie.
 */
export async function findRoundedRoot(
  accountId: string,
  rootsOf: (roundedId: string) => readonly string[],
  askInstalls: AskInstalls,
): ReturnType<typeof findOwnRoot> {
  for (const root of rootsOf(roundedId(accountId) ?? accountId)) {
    const claimant = ownerAccountId(readOwner(root));
    if (claimant === accountId) return { root };
    const proven = isRoundedId(claimant, accountId) && (await provenByInstall(root, askInstalls));
    if (proven) return proven;
  }
  return null;
}

/**
 * Such an account gets a new root while the old one isn't proved to be theirs. As long as nothing was said in that, it gives
 * way to the old one.
 */
export const mayHideAnother = (root: string, accountId: string): boolean =>
  roundedId(accountId) !== undefined && !hasConversations(root);

/** In doubt it has. An agent that somebody made counts as much. */
function hasConversations(root: string): boolean {
  const file = join(root, 'state.db');
  try {
    if (existsSync(join(root, 'profiles')) && readdirSync(join(root, 'profiles')).length > 0) return true;
    if (!existsSync(file)) return false;
    using store = new DatabaseSync(file, { readOnly: true });
    return store.prepare('SELECT 1 FROM sessions LIMIT 1').get() !== undefined;
  } catch (error) {
    return !/no such table/.test(String(error));
  }
}

export const isRoundedId = (stored: string | null, accountId: string): boolean =>
  stored !== null && stored === roundedId(accountId);

function roundedId(accountId: string): string | undefined {
  const rounded = /^\d+$/.test(accountId) ? String(Number(accountId)) : accountId;
  return rounded === accountId ? undefined : rounded;
}

/** Each root has an id of its own, which only a sign-in to that root binds to an account. */
async function provenByInstall(root: string, askInstalls: AskInstalls): ReturnType<typeof findOwnRoot> {
  const id = parseEnv(textOf(join(root, '.env'))).QUORVEL_INSTALL_ID?.trim();
  if (!id) return null;
  const installs = await askInstalls();
  if (!installs) return 'undecided';
  return installs.includes(id) ? { root } : null;
}

/** Empty when it can't be read: without it there is no proof. */
function textOf(file: string): string {
  try {
    return fileBytes(file)?.toString() ?? '';
  } catch {
    return '';
  }
}
