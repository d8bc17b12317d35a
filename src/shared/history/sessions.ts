import { isMessenger, MESSAGING_PLATFORM_CATALOG } from '../messaging/catalog.ts';

/** Who started a session; null when the engine recorded none, or one that we don't know. */
export type SessionInitiatorKind = 'desktop_user' | 'automation';

/** What every listed conversation carries about its origin. */
export interface SessionOrigin {
  source: string;
  initiatorKind: SessionInitiatorKind | null;
  /** The stored initiator was a value that we don't know. */
  unrecognizedInitiator?: true;
}

/** A conversation as the sidebar and the sessions page show it. Times in Unix seconds. */
export interface CachedSession extends SessionOrigin {
  id: string;
  title: string;
  startedAt: number;
  lastActivityAt?: number;
  /** Set on rows that have no activity time and are ordered by creation. */
  activityOrder?: 'created';
  messageCount: number;
  model: string;
  contextFolder: string | null;
}

/** The conversation that a session belongs to; after a compression it has another id than was asked for. */
export interface FollowedSession {
  askedId: string;
  session: CachedSession;
}

/** A conversation straight from the engine's store. */
export interface SessionSummary extends SessionOrigin {
  id: string;
  startedAt: number;
  endedAt: number | null;
  messageCount: number;
  model: string;
  title: string | null;
  preview: string;
  lastActivityAt?: number;
}

export interface SessionSearchResult {
  sessionId: string;
  title: string | null;
  startedAt: number;
  source: string;
  initiatorKind?: SessionInitiatorKind;
  messageCount: number;
  model: string;
  /** Text around the match; "<<" and ">>" enclose matched words, "..." stands for cut text. */
  snippet: string;
}

export type SessionSearchScope = 'scheduled' | 'channels' | 'other';
export type SessionListScope = SessionSearchScope | 'desktop_user' | 'sidebar' | 'history' | 'automation';
type SessionSourceGroup = 'desktop' | 'scheduled' | 'channels' | 'other' | 'unknown';

/** Messengers that only the engine can connect to. */
const MESSENGERS_OF_ENGINE = [
  'whatsapp_cloud',
  'teams',
  'google_chat',
  'irc',
  'line',
  'ntfy',
  'simplex',
  'photon',
  'buzz',
  'raft',
  'a2a',
];

/** Messaging platforms, as the engine's gateway names them. */
export const SESSION_CHANNEL_SOURCES: readonly string[] = [
  ...MESSAGING_PLATFORM_CATALOG.map(({ id }) => id).filter(isMessenger),
  ...MESSENGERS_OF_ENGINE,
];

export const SESSION_TERMINAL_SOURCES: readonly string[] = ['tui', 'cli', 'api_server'];

export function normalizeSessionInitiatorKind(value: unknown): SessionInitiatorKind | null {
  return value === 'desktop_user' || value === 'automation' ? value : null;
}

export function hasUnrecognizedSessionInitiator(value: unknown): boolean {
  return value !== undefined && value !== null && value !== '' && normalizeSessionInitiatorKind(value) === null;
}

export function sessionSourceGroup(row: Pick<SessionOrigin, 'source' | 'initiatorKind'>): SessionSourceGroup {
  if (row.source === 'cron' || row.initiatorKind === 'automation') return 'scheduled';
  if (SESSION_CHANNEL_SOURCES.includes(row.source)) return 'channels';
  if (SESSION_TERMINAL_SOURCES.includes(row.source)) return 'other';
  if (row.source === 'desktop' || row.initiatorKind === 'desktop_user') return 'desktop';
  return 'unknown';
}

/** Whether a list of this scope shows the conversation. A scope that we don't know shows nothing. */
export function matchesSessionListScope(row: SessionOrigin, scope?: SessionListScope): boolean {
  switch (scope) {
    case undefined:
      return true;
    case 'desktop_user':
    case 'automation':
      return row.initiatorKind === scope;
    case 'sidebar':
      return (
        row.initiatorKind === 'desktop_user' ||
        (row.source === 'desktop' && !row.initiatorKind && !row.unrecognizedInitiator)
      );
    case 'history':
      return ['desktop', 'scheduled', 'channels'].includes(sessionSourceGroup(row));
    case 'scheduled':
    case 'channels':
    case 'other':
      return sessionSourceGroup(row) === scope;
    default:
      return false;
  }
}

export function isSessionSearchScope(value: unknown): value is SessionSearchScope {
  return value === 'scheduled' || value === 'channels' || value === 'other';
}

type SessionTimes = Pick<CachedSession, 'id' | 'startedAt' | 'lastActivityAt'>;

/** When something last happened in the conversation; 0 when no time is known. */
export const sessionActivityTime = (row: SessionTimes): number =>
  validSessionTime(row.lastActivityAt) || validSessionTime(row.startedAt);

export const validSessionTime = (time: unknown): number =>
  typeof time === 'number' && Number.isFinite(time) && time > 0 ? time : 0;

/** Sorts conversations by activity, the latest first. */
export function compareSessionActivity(a: SessionTimes, b: SessionTimes): number {
  return (
    sessionActivityTime(b) - sessionActivityTime(a) ||
    validSessionTime(b.startedAt) - validSessionTime(a.startedAt) ||
    (a.id < b.id ? 1 : a.id > b.id ? -1 : 0)
  );
}
