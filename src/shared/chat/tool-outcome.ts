import { isRecord, jsonOf } from '../record.ts';

/** Tools that report a failure only inside their result. */
const BROWSER_OUTCOME_TOOLS = [
  'browser_navigate',
  'browser_snapshot',
  'browser_click',
  'browser_type',
  'browser_press',
  'browser_console',
  'browser_vision',
  'browser_scroll',
  'browser_back',
  'browser_get_images',
  'browser_dialog',
] as const;

export const TOOL_OUTCOME_TOOLS: readonly string[] = [...BROWSER_OUTCOME_TOOLS, 'vision_analyze', 'read_file'];

/** Without one of these no JSON text tells of a failure; most results needn't be parsed. */
const SIGNS = ['"error"', '"success"', '\\u'];

export const supportsToolOutcome = (name: string): boolean => TOOL_OUTCOME_TOOLS.includes(name);

/**
 * "failed" when the tool's own result says so. There is no "succeeded": nothing means no evidence of failure.
 * `result` is the result's text or its parsed value.
 */
export function extractToolOutcome(name: string, result: unknown): 'failed' | undefined {
  if (!supportsToolOutcome(name)) return undefined;
  const value = typeof result === 'string' && SIGNS.some((sign) => result.includes(sign)) ? jsonOf(result) : result;
  if (!isRecord(value)) return undefined;
  const failed = name === 'read_file' ? isReadFileError(value) : value.success === false;
  return failed ? 'failed' : undefined;
}

function isReadFileError(it: Record<string, unknown>): boolean {
  return (
    typeof it.content === 'string' &&
    isCount(it.total_lines) &&
    isCount(it.file_size) &&
    [it.truncated, it.is_binary, it.is_image].every((flag) => typeof flag === 'boolean') &&
    typeof it.error === 'string' &&
    it.error.trim() !== ''
  );
}

const isCount = (value: unknown): boolean => Number.isInteger(value) && (value as number) >= 0;
