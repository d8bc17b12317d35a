/*
 * Asks the engine for sessions and turns its rows into the shared history records. Lists go
 * through `readSessionPage` and `rowsOf`, single sessions through a lookup by id. Failure means
 * something different in each: a list throws, a summary becomes null, following skips only what
 * answers 404, and the finished check says false.
 */
import type { FollowedSession, SessionSummary } from '../../../../shared/history/sessions.ts';
import { fieldsOf, listOf } from '../../../../shared/record.ts';
import { hasFinishedHistoryMarker } from '../../../history/index.ts';
import { isValidProfileName } from '../../../profile-paths/index.ts';
import { RemoteRequestError } from '../../failure.ts';
import { type RemoteRequestConfig, remoteRestService, sessionPath } from '../address.ts';
import { notAnEngine, type RemoteRequestOptions, remoteRequestJson } from '../request.ts';
import { type Fields, firstText } from '../values.ts';
import { isListableSessionRecord, normalizeCachedSession, normalizeSessionSummary, sessionIdOf } from './rows.ts';

const FINISHED_MS = 4000;
const FOLLOW_MS = 8000;
const PLAIN_ID = /^[a-z0-9][a-z0-9_.:-]{0,255}$/i;

/** The rows of a reply, under their own name or as `data`. A reply with neither isn't an empty list. */
export function rowsOf(reply: unknown, name: string, config: RemoteRequestConfig): unknown[] {
  const { [name]: own, data } = fieldsOf(reply);
  if (!Array.isArray(own) && !Array.isArray(data)) throw notAnEngine(config);
  // An empty list under its own name gives way to `data`: `{ sessions: [], data: [x] }` yields x,
  // while `{ sessions: [] }` alone yields no rows.
  return listOf(own).length > 0 ? listOf(own) : listOf(data);
}

/** As the engine has it, with the rows that no list shows. */
export async function readSessionPage(
  config: RemoteRequestConfig,
  query: { limit: number; offset?: number; order?: 'recent' | 'created' },
  options?: RemoteRequestOptions,
): Promise<{ rows: Fields[]; total: unknown }> {
  const { limit, offset = 0, order } = query;
  // Offset and archive filter travel only with an order. Limit 30, offset 60 and `recent` give
  // `?limit=30&offset=60&archived=exclude&order=recent`; without an order the offset is not sent.
  const ordered = order ? `&offset=${offset}&archived=exclude&order=${order}` : '';
  const reply = await remoteRequestJson(config, `/api/sessions?limit=${limit}${ordered}`, options);
  return { rows: rowsOf(reply, 'sessions', config).map(fieldsOf), total: fieldsOf(reply).total };
}

export const summariesOf = (rows: Fields[]): SessionSummary[] =>
  rows.filter(isListableSessionRecord).map(normalizeSessionSummary);

export async function remoteListSessions(config: RemoteRequestConfig, limit = 30, offset = 0) {
  // Rows are filtered after the engine has applied the limit, so fewer than `limit` summaries may
  // come back.
  return summariesOf((await readSessionPage(config, { limit, offset, order: 'recent' })).rows);
}

/** Null when there is none, or it can't be read. */
export async function remoteGetSessionSummary(
  config: RemoteRequestConfig,
  sessionId: string,
  signal?: AbortSignal,
): Promise<SessionSummary | null> {
  const options = { timeoutMs: 8000, signal };
  const reply = fieldsOf(await remoteRequestJson(config, sessionPath(sessionId), options).catch(() => null));
  // The row may be wrapped in `session` or be the reply itself.
  const row = Object.keys(fieldsOf(reply.session)).length > 0 ? fieldsOf(reply.session) : reply;
  return sessionIdOf(row) ? normalizeSessionSummary(row) : null;
}

/** The conversations of these sessions, without those that the engine doesn't have. Fails when it can't be asked. */
export async function remoteFollowSessions(
  config: RemoteRequestConfig,
  ids: readonly string[],
): Promise<FollowedSession[]> {
  const read = (path: string) =>
    remoteRequestJson(config, path, { timeoutMs: FOLLOW_MS }).then(fieldsOf, (error) => {
      // A 404 counts as an empty answer. If the first read gives one, the asked id itself is
      // looked up; if the second does, the id is left out.
      if (error instanceof RemoteRequestError && error.statusCode === 404) return fieldsOf(null);
      throw error;
    });
  async function follow(askedId: string): Promise<FollowedSession[]> {
    const latest = await read(sessionPath(askedId, '/latest-descendant'));
    const reply = await read(sessionPath(firstText(latest.session_id) ?? askedId));
    const row = reply.session ? fieldsOf(reply.session) : reply;
    return sessionIdOf(row) ? [{ askedId, session: normalizeCachedSession(row) }] : [];
  }
  // Keeps the order of `ids`; a single failure other than a 404 fails the whole call.
  return (await Promise.all(ids.map(follow))).flat();
}

/** Whether a conversation has ended for good, and went on nowhere; false when that can't be told. */
export async function remoteIsFinishedHistory(config: RemoteRequestConfig, id: string, profile: string) {
  if (remoteRestService(config) !== 'dashboard' || !isValidProfileName(profile) || !PLAIN_ID.test(id)) return false;
  // The signal is shared, so both reads together have four seconds.
  const options = { timeoutMs: FINISHED_MS, signal: AbortSignal.timeout(FINISHED_MS) };
  const read = (rest?: string) =>
    remoteRequestJson({ ...config, profile }, sessionPath(id, rest), options).then(fieldsOf, () => fieldsOf(null));

  const latest = await read('/latest-descendant');
  // Each field must confirm that nothing follows. A failed read has no fields and a path such as
  // [parent, id] isn't [id], so both count as not finished.
  const isLast =
    latest.requested_session_id === id &&
    latest.session_id === id &&
    latest.changed === false &&
    JSON.stringify(latest.path) === JSON.stringify([id]);
  if (!isLast) return false;
  const session = await read();
  // Id and profile are compared again, so the marker of another profile's conversation isn't taken
  // for this one's.
  return session.id === id && session.profile === profile && hasFinishedHistoryMarker(session);
}
