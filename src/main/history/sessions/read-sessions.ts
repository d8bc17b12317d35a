import {
  type CachedSession,
  hasUnrecognizedSessionInitiator,
  normalizeSessionInitiatorKind,
} from '../../../shared/history/sessions.ts';
import { createRest } from '../rest.ts';
import { isStoreDamaged, type Store } from '../store.ts';
import { earlierSegments } from './lineage.ts';
import {
  firstUserMessages,
  lastActivities,
  readInheritedFolders,
  readListableSessions,
  type StoredSession,
  sessionOrigin,
  sessionsSince,
} from './stored-sessions.ts';
import { generateTitle, isOwnTitle } from './title.ts';

export interface SyncedSession {
  row: CachedSession;
  /** What the store lacks of the session that this one goes on with. */
  inherits?: { title?: string; folder?: string };
}

interface SessionNews {
  /** New conversations, and those of which something has changed. */
  changed: SyncedSession[];
  /** The cached rows that hold as they are, in their order. */
  kept: readonly CachedSession[];
  /** False where the store is damaged: the cached rows stand in for what can't be read. */
  isWhole: boolean;
}

interface Reading {
  cached: readonly CachedSession[];
  hidden: ReadonlySet<string>;
  untitled: string;
  /** The latest message that the cached rows know of, if that is sure. */
  since: number | undefined;
}

/** What the list doesn't know yet of a store's conversations. */
export async function readSessions(db: Store, { cached, hidden, untitled, since }: Reading): Promise<SessionNews> {
  const rest = createRest();
  const known = new Map<string, CachedSession>();
  for (const row of cached) {
    known.set(row.id, row);
    if (known.size % 1000 === 0) await rest();
  }
  const gone = new Set(known.keys());
  const outdated = new Set<CachedSession | undefined>();
  const stored: StoredSession[] = [];
  const activityOf = since === undefined ? undefined : createActivities(db, since);
  let isWhole = true;
  for (const session of readListableSessions(db, !activityOf)) {
    await rest();
    if (!session) {
      isWhole = false;
      continue;
    }
    const before = known.get(session.id);
    gone.delete(session.id);
    if (activityOf) session.lastActivityAt = activityOf(session, before);
    if (hidden.has(session.id)) outdated.add(before);
    else if (!before || !isNamed(session, before) || cachedSession(session, before.title, before) !== before)
      stored.push(session);
  }

  const folders = isWhole ? readInheritedFolders(db, [...gone]) : new Map<string, string>();
  const nameOf = createNaming(db, known, untitled);
  const changed: SyncedSession[] = [];
  for (const session of stored) {
    const { title, inherited } = nameOf(session);
    const folder = session.folder ? undefined : folders.get(session.id);
    const before = known.get(session.id);
    const row = cachedSession({ ...session, folder: session.folder ?? folder ?? null }, title, before);
    const inherits = inherited || folder ? { title: inherited, folder } : undefined;
    if (row !== before || inherits) {
      outdated.add(before);
      changed.push({ row, inherits });
    }
    await rest();
  }
  // The list may have had the later session already, beside the one that has gone.
  for (const [id, contextFolder] of folders) {
    const row = known.get(id);
    if (!row || row.contextFolder || outdated.has(row) || gone.has(id)) continue;
    outdated.add(row);
    changed.push({ row: { ...row, contextFolder }, inherits: { folder: contextFolder } });
  }
  await rest();
  const kept = cached.filter((row) => !outdated.has(row) && !(isWhole && gone.has(row.id)));
  return { changed, kept, isWhole };
}

/** Asks the store only where there can be news: with thousands of conversations these are few. */
function createActivities(db: Store, since: number) {
  const withNews = sessionsSince(db, since);
  const read = lastActivities(db);
  return ({ id, messageCount }: StoredSession, before: CachedSession | undefined): number | null =>
    before && before.messageCount === messageCount && !withNews.has(id) ? (before.lastActivityAt ?? null) : read(id);
}

/** The name in the list holds. One that was made up, or taken from an earlier session, is looked for anew. */
const isNamed = ({ title, hasParent }: StoredSession, row: CachedSession): boolean =>
  title ? title === row.title : !hasParent && isOwnTitle(row.title);

/** A conversation that went on in a new session keeps the name under which the user knows it. */
export function createNaming(db: Store, known: ReadonlyMap<string, Pick<CachedSession, 'title'>>, untitled: string) {
  const firstMessage = firstUserMessages(db);
  const earlier = earlierSegments(db);
  const knownTitle = (id: string) => [known.get(id)?.title].find(isOwnTitle);

  return ({
    id,
    title,
    hasParent,
  }: Pick<StoredSession, 'id' | 'title' | 'hasParent'>): { title: string; inherited?: string } => {
    if (title) return { title };
    try {
      const before = hasParent ? earlier(id) : [];
      const inherited = before.find((segment) => segment.title)?.title;
      if (inherited) return { title: inherited, inherited };
      const ids = [id, ...before.map((segment) => segment.id)];
      return { title: ids.map(knownTitle).find(Boolean) ?? generateTitle(firstMessage(ids.at(-1) ?? id), untitled) };
    } catch (error) {
      if (!isStoreDamaged(error)) throw error;
      return { title: knownTitle(id) ?? untitled };
    }
  };
}

/** The cached row itself when nothing of it has changed. */
function cachedSession(session: StoredSession, title: string, known: CachedSession | undefined): CachedSession {
  if (known && title === known.title && isAsBefore(session, known)) return known;
  return {
    id: session.id,
    title,
    startedAt: session.startedAt,
    ...(session.lastActivityAt !== null && { lastActivityAt: session.lastActivityAt }),
    ...sessionOrigin(session.source, session.initiator),
    messageCount: session.messageCount,
    model: session.model || known?.model || '',
    contextFolder: session.folder,
  };
}

/** Field by field: making a row of each to compare takes longer than reading them. */
const isAsBefore = (session: StoredSession, row: CachedSession): boolean =>
  session.messageCount === row.messageCount &&
  session.lastActivityAt === (row.lastActivityAt ?? null) &&
  session.startedAt === row.startedAt &&
  session.source === row.source &&
  (session.model === '' || session.model === row.model) &&
  session.folder === row.contextFolder &&
  normalizeSessionInitiatorKind(session.initiator) === row.initiatorKind &&
  hasUnrecognizedSessionInitiator(session.initiator) === (row.unrecognizedInitiator ?? false);
