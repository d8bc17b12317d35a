import { delegated, marked, readableConfig } from './markers.ts';

/** The conversation of `parent` was compressed and went on in `child`, and in nothing else. */
export const compressed = (parent: string, child: string): string =>
  `(${child}.parent_session_id = ${parent}.id
    AND ${parent}.end_reason = 'compression' AND ${parent}.ended_at IS NOT NULL
    AND ${parent}.source <> 'tool' AND ${child}.source <> 'tool'
    AND ${readableConfig(parent)} AND ${readableConfig(child)}
    AND NOT ${delegated(parent)} AND NOT ${delegated(child)} AND NOT ${marked(child, '_branched_from')}
    AND (SELECT count(*) FROM sessions heir WHERE heir.parent_session_id = ${parent}.id
      AND heir.source IS NOT 'tool' AND NOT ${delegated('heir')}) = 1)`;

/** Ends a walk through a store whose links run in a circle. */
const MAX_SEGMENTS = 10_000;

/** A session as `line` at depth 0, and all segments before it. */
const lineUp = (sessionId: string): string => `
  WITH RECURSIVE line(id, title, depth) AS (
    SELECT ${sessionId}, NULL, 0
    UNION ALL
    SELECT parent.id, CAST(parent.title AS TEXT), depth + 1
    FROM line JOIN sessions child ON child.id = line.id JOIN sessions parent ON parent.id = child.parent_session_id
    WHERE depth < ${MAX_SEGMENTS} AND ${compressed('parent', 'child')})`;

/** The segments before a session, the nearest first. */
export const EARLIER_SEGMENTS_SQL = `${lineUp('?')} SELECT id, title FROM line WHERE depth > 0 ORDER BY depth`;

/** For a query whose sessions alias is `s`: the ids of the session and of all segments before it. */
export const CONVERSATION_SQL = `(${lineUp('s.id')} SELECT id FROM line)`;

/** For the same: what the conversation is called, which its last segment may not know. */
export const CONVERSATION_TITLE_SQL = `coalesce(nullif(CAST(s.title AS TEXT), ''),
  (${lineUp('s.id')} SELECT title FROM line WHERE title <> '' ORDER BY depth LIMIT 1))`;

/** The last segment of a session's conversation. */
export const LATEST_SEGMENT_SQL = `
  WITH RECURSIVE line(id, depth) AS (
    SELECT ?, 0
    UNION ALL
    SELECT child.id, depth + 1
    FROM line JOIN sessions parent ON parent.id = line.id JOIN sessions child ON child.parent_session_id = parent.id
    WHERE depth < ${MAX_SEGMENTS} AND ${compressed('parent', 'child')})
  SELECT id FROM line ORDER BY depth DESC LIMIT 1`;
