import type { SessionSummary } from '../../../shared/history/sessions.ts';
import { LISTED_SESSION_COLUMNS, sessionInitiatorColumn } from '../columns.ts';
import { loadProfileSessionBackgroundTaskIds } from '../overlays/index.ts';
import { listableSessionSql } from '../sql/index.ts';
import { getDbConnection, hasStore } from '../store.ts';
import { sessionOrigin } from './stored-sessions.ts';

/**
 * A page of conversations straight from the engine's store, the newest first. Sorted before anything else is asked of
 * a session, so that only those of the page and before it are looked at.
 */
export function listSessions(limit = 30, offset = 0, profile?: string): SessionSummary[] {
  const size = wholeCount(limit);
  const db = size > 0 ? getDbConnection(true, profile) : null;
  if (!db && size > 0 && hasStore(profile)) throw new Error('session-store-unavailable');
  if (!db) return [];
  const tasks = [...loadProfileSessionBackgroundTaskIds(profile)];
  return db
    .prepare(`
      WITH newest AS MATERIALIZED (SELECT rowid AS row FROM sessions ORDER BY started_at DESC)
      SELECT s.id, ${LISTED_SESSION_COLUMNS}, ${sessionInitiatorColumn(db)} AS initiator,
        CAST(s.ended_at AS REAL) AS endedAt, '' AS preview
      FROM newest CROSS JOIN sessions s ON s.rowid = newest.row
      WHERE s.id NOT IN (SELECT value FROM json_each(?)) AND ${listableSessionSql('s')}
      LIMIT ? OFFSET ?`)
    .all(JSON.stringify(tasks), size, wholeCount(offset))
    .map(
      ({ source, initiator, ...row }) => ({ ...row, ...sessionOrigin(String(source), initiator) }) as SessionSummary,
    );
}

/** A number of rows as the page may send it: cut to a whole one, and never below 0. */
export const wholeCount = (value: number): number => Math.max(0, Math.trunc(value) || 0);
