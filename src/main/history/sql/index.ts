/**
 * SQL that also runs against the store of an engine on another host: plain SQLite with the JSON functions and
 * recursive queries, nothing of our own.
 */
export { CLAIM_SESSION_SQL } from './claim.ts';
export {
  canBeCutSql,
  IMAGE_TYPES,
  isStructuredSql,
  partTextSql,
  STRUCTURED_IMAGES_SQL,
  STRUCTURED_TEXT_SLICE_SQL,
  structuredJsonSql,
  TEXT_TYPES,
  WINDOW_CHARS,
} from './content.ts';
export {
  COMPRESSION_DELETION_COLUMNS,
  EXACT_SESSION_DELETION_SQL,
  HELPER_SESSIONS_SQL,
  SESSION_DELETION_SQL,
} from './deletion.ts';
export { FINISHED_HISTORY_SQL } from './finished.ts';
export { CONVERSATION_SQL, CONVERSATION_TITLE_SQL, EARLIER_SEGMENTS_SQL, LATEST_SEGMENT_SQL } from './lineage.ts';
export { sessionListScopeSql } from './list-scope.ts';
export { listableSessionSql } from './listable.ts';
export { delegated, marked } from './markers.ts';
export {
  boundedContentSql,
  firstPromptsSql,
  lastActivitySql,
  PLAIN_TEXT_SLICE_SQL,
  SPOKEN_CONTENT_SQL,
  TOOL_CONTENT_FORM_SQL,
  TOOL_ROW_SQL,
} from './messages.ts';
export { sessionSearchScopeSql } from './search-scope.ts';
export { TOOL_OUTCOME_SQL } from './tool-outcome.ts';
