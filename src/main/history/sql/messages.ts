import { NO_ANSWERS, QUESTION_TOOL } from '../../../shared/chat/question.ts';
import { canBeCutSql, isStructuredSql, WINDOW_CHARS } from './content.ts';

/** A message's content; where `isLong` holds only as far as its first page goes, and a list of parts as its marker alone. */
export const boundedContentSql = (isLong: string): string => `CASE WHEN NOT ifnull(${isLong}, 0) THEN content
  WHEN ${isStructuredSql('content')} THEN CAST(substr(CAST(content AS BLOB), 1, 6) AS TEXT)
  WHEN NOT ${canBeCutSql('content')} THEN content
  ELSE substr(content, 1, ${WINDOW_CHARS}) END`;

/** Named parameters: session, message. */
export const TOOL_ROW_SQL = `FROM messages WHERE id = :message AND session_id = :session AND role = 'tool'`;

/** A message's content, of the alias `m`, without the paths of pictures that end it, and of an answer its words. */
export const SPOKEN_CONTENT_SQL = `CASE
  WHEN m.role = 'user' AND instr(char(10) || m.content, char(10) || '@image:') > 0
    THEN substr(m.content, 1, max(0, instr(char(10) || m.content, char(10) || '@image:') - 2))
  WHEN m.tool_name = '${QUESTION_TOOL}' AND json_valid(m.content)
    THEN (SELECT CASE type WHEN 'text' THEN value END FROM json_each(m.content)
      WHERE key = 'answer' OR (type = 'text' AND key NOT IN (${NO_ANSWERS.map((name) => `'${name}'`).join(', ')}))
      ORDER BY key = 'answer' DESC, id DESC LIMIT 1)
  ELSE m.content END`;

/** How a tool result has to be read. */
export const TOOL_CONTENT_FORM_SQL = `
  SELECT ${isStructuredSql('content')} AS structured, ${canBeCutSql('content')} AS cuttable ${TOOL_ROW_SQL}`;

/** A window of a plain tool result. Named parameters: session, message, offset. */
export const PLAIN_TEXT_SLICE_SQL = `SELECT substr(content, :offset + 1, ${WINDOW_CHARS}) AS text ${TOOL_ROW_SQL}`;

/**
 * Where to find what the user first wrote in a session, whose id it takes. The engine's own texts, by which it begins a
 * compressed conversation or reports on sub-agents, don't count. `displayKind` is "NULL" where the store has none.
 */
export const firstPromptsSql = (displayKind: string): string => `FROM messages
  WHERE session_id = ? AND role = 'user' AND content IS NOT NULL AND ifnull(${displayKind}, '') IN ('', 'realtime_voice')
    AND content NOT LIKE '[CONTEXT COMPACTION — %' AND content NOT LIKE '[ASYNC DELEGATION BATCH COMPLETE — %'
  ORDER BY timestamp, id`;

/** The time of the latest message of the session `s`. The index on session and time answers it with one look. */
export const lastActivitySql = (messages = 'messages'): string => `(SELECT m.timestamp FROM ${messages} m
  WHERE m.session_id = s.id AND m.timestamp > 0 AND m.timestamp < 1e999 ORDER BY m.timestamp DESC LIMIT 1)`;
