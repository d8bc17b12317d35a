import { HISTORY_CONTENT_PAGE_CHARS } from '../../../shared/history/pages.ts';

/** What stands before a JSON list of parts in a message's content: U+0000 and "json:". */
const STRUCTURED_CONTENT_PREFIX_HEX = '006A736F6E3A';

/** One more than a page, which tells whether more follows. */
export const WINDOW_CHARS = HISTORY_CONTENT_PAGE_CHARS + 1;

// Text functions stop at U+0000, so whatever looks at the marker or behind it works on bytes.
export const isStructuredSql = (content: string): string =>
  `hex(substr(CAST(${content} AS BLOB), 1, 6)) = '${STRUCTURED_CONTENT_PREFIX_HEX}'`;

const afterMarker = (content: string): string => `CAST(substr(CAST(${content} AS BLOB), 7) AS TEXT)`;

/** The list of parts behind the marker; an empty one when it is damaged. */
export const structuredJsonSql = (content: string): string =>
  `CASE WHEN json_valid(${afterMarker(content)}) THEN ${afterMarker(content)} ELSE '[]' END`;

/**
 * False for the rare text that only `decodeContent` reads right: one that holds a zero character, which text functions
 * take for its end, and a marker without a list of parts behind it.
 */
export const canBeCutSql = (content: string): string => `CASE WHEN ${isStructuredSql(content)}
  THEN CASE WHEN json_valid(${afterMarker(content)})
    THEN json_type(${afterMarker(content)}) = 'array' AND instr(${afterMarker(content)}, '\\u0000') = 0 ELSE 0 END
  ELSE instr(${content}, char(0)) = 0 END`;

/** What a part of a structured message may call itself, in any letter case. */
export const TEXT_TYPES = ['text', 'input_text', 'output_text'];
export const IMAGE_TYPES = ['image_url', 'input_image'];

const partIsOneOf = (types: readonly string[]): string =>
  `lower(ifnull(json_extract(part.value, '$.type'), '')) IN (${types.map((type) => `'${type}'`).join(', ')})`;

/** The text of one part, an element `part` of `json_each`; NULL for anything but text. */
export const partTextSql = `CASE part.type
  WHEN 'text' THEN part.value
  WHEN 'object' THEN CASE WHEN ${partIsOneOf(TEXT_TYPES)}
    AND json_type(part.value, '$.text') = 'text' THEN json_extract(part.value, '$.text') END END`;

/**
 * A window of a structured tool result's text: its parts with blank lines between them.
 * Named parameters: session, message, offset.
 */
export const STRUCTURED_TEXT_SLICE_SQL = `
  WITH
  texts(position, text) AS (
    SELECT part.key, ${partTextSql}
    FROM messages m, json_each(${structuredJsonSql('m.content')}) part
    WHERE m.id = :message AND m.session_id = :session AND m.role = 'tool'),
  segments(position, text) AS (
    SELECT position, CASE WHEN row_number() OVER (ORDER BY position) = 1 THEN '' ELSE char(10, 10) END || text
    FROM texts WHERE text <> ''),
  placed(position, text, start) AS (
    SELECT position, text, sum(length(text)) OVER (ORDER BY position) - length(text) FROM segments)
  SELECT ifnull(group_concat(piece, ''), '') AS text FROM (
    SELECT substr(text, max(:offset - start, 0) + 1, :offset + ${WINDOW_CHARS} - max(start, :offset)) AS piece
    FROM placed WHERE start < :offset + ${WINDOW_CHARS} AND start + length(text) > :offset ORDER BY position)`;

/** The image parts of a structured tool result as JSON texts, in order. Named parameters: session, message. */
export const STRUCTURED_IMAGES_SQL = `
  SELECT part.value AS part FROM messages m, json_each(${structuredJsonSql('m.content')}) part
  WHERE m.id = :message AND m.session_id = :session AND m.role = 'tool' AND part.type = 'object'
    AND ${partIsOneOf(IMAGE_TYPES)}
  ORDER BY part.key`;
