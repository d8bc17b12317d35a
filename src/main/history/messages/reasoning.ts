import { fields, parseJson, text } from '../json.ts';
import type { StoredMessageRow } from './row.ts';

/** What the model thought, '' when the row tells nothing of it. */
export function pickReasoning(row: StoredMessageRow): string {
  const details = row.reasoning_details?.trim() ?? '';
  return row.reasoning?.trim() || row.reasoning_content?.trim() || (details && readDetails(details));
}

function readDetails(details: string): string {
  const value = parseJson(details);
  if (typeof value === 'string') return value;
  if (!Array.isArray(value)) return '';
  return value
    .map((entry) => {
      const part = fields(entry);
      return text(part.text) || text(part.thinking);
    })
    .filter((part) => part !== '')
    .join('\n\n');
}
