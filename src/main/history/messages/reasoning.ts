import { fields, parseJson } from '../json.ts';
import type { StoredMessageRow } from './row.ts';

/** What the model thought, '' when the row tells nothing of it. */
export function pickReasoning(row: StoredMessageRow): string {
  const details = row.reasoning_details?.trim() ?? '';
  return row.reasoning?.trim() || row.reasoning_content?.trim() || (details && readDetails(details));
}

function readDetails(text: string): string {
  const value = parseJson(text);
  if (typeof value === 'string') return value;
  if (!Array.isArray(value)) return '';
  return value
    .map((entry) => {
      const { text, thinking } = fields(entry);
      return [text, thinking].find((it) => typeof it === 'string' && it !== '');
    })
    .filter((text) => text !== undefined)
    .join('\n\n');
}
