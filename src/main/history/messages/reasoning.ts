/*
 * Picks the reasoning of a row from three columns: the first that isn't blank wins, and the JSON
 * details are parsed only when both plain columns have nothing.
 */
import { fieldsOf, jsonOf, textOf } from '../../../shared/record.ts';
import type { StoredMessageRow } from './row.ts';

/** What the model thought, '' when the row tells nothing of it. */
export function pickReasoning(row: StoredMessageRow): string {
  const details = row.reasoning_details?.trim() ?? '';
  return row.reasoning?.trim() || row.reasoning_content?.trim() || (details && readDetails(details));
}

function readDetails(details: string): string {
  const value = jsonOf(details);
  if (typeof value === 'string') return value;
  if (!Array.isArray(value)) return '';
  // Parts with neither text are dropped, so they leave no blank paragraphs.
  return value
    .map((entry) => {
      const part = fieldsOf(entry);
      return textOf(part.text) || textOf(part.thinking);
    })
    .filter((part) => part !== '')
    .join('\n\n');
}
