import { TOOL_OUTCOME_TOOLS } from '../../../shared/chat/tool-outcome.ts';

/** The code points that count as white space in JavaScript. */
const WHITE_SPACE = [
  9, 10, 11, 12, 13, 32, 160, 5760, 8192, 8193, 8194, 8195, 8196, 8197, 8198, 8199, 8200, 8201, 8202, 8232, 8233, 8239,
  8287, 12288, 65279,
];

const type = (member: string): string => `json_type(content, '$.${member}')`;
const isCount = (member: string): string =>
  `CASE WHEN ${type(member)} = 'integer' THEN json_extract(content, '$.${member}') >= 0 ELSE 0 END`;

/**
 * `extractToolOutcome` as an expression over a row of `messages`, for results too long to be read whole.
 * Needs the JSON functions.
 */
export const TOOL_OUTCOME_SQL = `
  CASE WHEN role = 'tool' AND tool_name IN (${TOOL_OUTCOME_TOOLS.map((name) => `'${name}'`).join(', ')})
  THEN CASE WHEN json_valid(content) THEN CASE
    WHEN tool_name <> 'read_file' THEN CASE WHEN ${type('success')} = 'false' THEN 'failed' END
    WHEN ${type('error')} = 'text' THEN CASE
      WHEN trim(json_extract(content, '$.error'), char(${WHITE_SPACE.join(', ')})) <> ''
        AND ${type('content')} = 'text' AND ${isCount('total_lines')} AND ${isCount('file_size')}
        AND ${['truncated', 'is_binary', 'is_image'].map((flag) => `${type(flag)} IN ('true', 'false')`).join(' AND ')}
      THEN 'failed' END
  END END END`;
