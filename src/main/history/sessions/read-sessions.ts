import type { CachedSession } from '../../../shared/history/sessions.ts';
import { createRest } from '../rest.ts';
import { isStoreDamaged, type Store } from '../store.ts';
import { earlierSegments } from './lineage.ts';
import {
  firstUserMessages,
  readInheritedFolders,
  readListableSessions,
  type StoredSession,
  sessionOrigin,
} from './stored-sessions.ts';
import { generateTitle, isOwnTitle } from './title.ts';

export interface SyncedSession {
  /** The cached row itself when nothing of it has changed. */
  row: CachedSession;
  /** What the store lacks of the session that this one goes on with. */
  inherits?: { title?: string; folder?: string };
}

/** The conversations of a store as the list shows them. Where the store is damaged, the cached rows stand in. */
export async function readSessions(
  db: Store,
  cached: readonly CachedSession[],
  hidden: ReadonlySet<string>,
  untitled: string,
): Promise<{ sessions: SyncedSession[]; isWhole: boolean }> {
  const rest = createRest();
  const known = new Map<string, CachedSession>();
  for (const row of cached) {
    known.set(row.id, row);
    if (known.size % 1000 === 0) await rest();
  }
  const gone = new Set(known.keys());
  const stored: StoredSession[] = [];
  let isWhole = true;
  for (const session of readListableSessions(db)) {
    if (!session) isWhole = false;
    else if (!hidden.has(session.id)) stored.push(session);
    if (session) gone.delete(session.id);
    await rest();
  }

  const folders = isWhole ? readInheritedFolders(db, [...gone]) : new Map<string, string>();
  const nameOf = createNaming(db, known, untitled);
  const sessions: SyncedSession[] = [];
  for (const session of stored) {
    const { title, inherited } = nameOf(session);
    const folder = session.folder ? undefined : folders.get(session.id);
    const row = cachedSession({ ...session, folder: session.folder ?? folder ?? null }, title, known.get(session.id));
    sessions.push(inherited || folder ? { row, inherits: { title: inherited, folder } } : { row });
    await rest();
  }
  if (!isWhole) for (const row of cached) if (gone.has(row.id)) sessions.push({ row });
  return { sessions, isWhole };
}

/** A conversation that went on in a new session keeps the name under which the user knows it. */
function createNaming(db: Store, known: ReadonlyMap<string, CachedSession>, untitled: string) {
  const firstMessage = firstUserMessages(db);
  const earlier = earlierSegments(db);
  const knownTitle = (id: string) => [known.get(id)?.title].find(isOwnTitle);

  return ({ id, title, hasParent }: StoredSession): { title: string; inherited?: string } => {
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

function cachedSession(session: StoredSession, title: string, known: CachedSession | undefined): CachedSession {
  const row: CachedSession = {
    id: session.id,
    title,
    startedAt: session.startedAt,
    ...(session.lastActivityAt !== null && { lastActivityAt: session.lastActivityAt }),
    ...sessionOrigin(session.source, session.initiator),
    messageCount: session.messageCount,
    model: session.model || known?.model || '',
    contextFolder: session.folder,
  };
  return known && SHOWN.every((name) => known[name] === row[name]) ? known : row;
}

const SHOWN = [
  'title',
  'startedAt',
  'lastActivityAt',
  'source',
  'initiatorKind',
  'unrecognizedInitiator',
  'messageCount',
  'model',
  'contextFolder',
] as const;
