import { compressed } from './lineage.ts';
import { delegated, marked } from './markers.ts';

/** Columns of `sessions` without which a conversation's segments can't be told. */
export const COMPRESSION_DELETION_COLUMNS = ['parent_session_id', 'end_reason', 'ended_at', 'source', 'model_config'];

/**
 * All stored segments of the conversations that hold the requested sessions. Takes their ids as one JSON array;
 * the first requested id of a conversation stands for it.
 */
export const SESSION_DELETION_SQL = `
  WITH RECURSIVE
  selected(id, position) AS (
    SELECT s.id, request.key FROM json_each(?) request JOIN sessions s ON s.id = request.value),
  climb(selected_id, position, id) AS (
    SELECT id, position, id FROM selected
    UNION
    SELECT climb.selected_id, climb.position, parent.id
    FROM climb JOIN sessions child ON child.id = climb.id JOIN sessions parent ON parent.id = child.parent_session_id
    WHERE ${compressed('parent', 'child')}),
  roots(selected_id, position, id) AS (
    SELECT climb.selected_id, climb.position, climb.id FROM climb JOIN sessions child ON child.id = climb.id
    WHERE NOT EXISTS (
      SELECT 1 FROM sessions parent WHERE parent.id = child.parent_session_id AND ${compressed('parent', 'child')})),
  segments(selected_id, segment_id) AS (
    SELECT selected_id, id FROM roots root
    WHERE NOT EXISTS (SELECT 1 FROM roots other WHERE other.id = root.id AND other.position < root.position)
    UNION
    SELECT segments.selected_id, child.id
    FROM segments JOIN sessions parent ON parent.id = segments.segment_id
      JOIN sessions child ON child.parent_session_id = parent.id
    WHERE ${compressed('parent', 'child')})
  SELECT selected_id, segment_id FROM segments
  UNION
  SELECT id, id FROM selected WHERE id NOT IN (SELECT selected_id FROM roots)
  ORDER BY 1, 2`;

/** For a store that can't tell segments: every session is a conversation of its own. */
export const EXACT_SESSION_DELETION_SQL = `
  SELECT s.id AS selected_id, s.id AS segment_id
  FROM json_each(?) request JOIN sessions s ON s.id = request.value ORDER BY 1`;

/** The sessions of sub-agents and tools below those of a JSON array of ids, with all below them but for branches. */
export const HELPER_SESSIONS_SQL = `
  WITH RECURSIVE helpers(id) AS (
    SELECT child.id FROM json_each(?) owner JOIN sessions child ON child.parent_session_id = owner.value
    WHERE child.source = 'tool' OR ${delegated('child')}
    UNION
    SELECT child.id FROM helpers JOIN sessions child ON child.parent_session_id = helpers.id
    WHERE child.source = 'tool' OR ${delegated('child')} OR NOT ${marked('child', '_branched_from')})
  SELECT id FROM helpers`;
