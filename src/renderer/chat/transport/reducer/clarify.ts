import { type ClarifyMessage, insertAt } from '../../rows/index.ts';
import { type Payload, readText, textFromPayload } from '../payloads/text.ts';
import type { Rows } from '../transcript.ts';

/** Shows the agent's question. A repeated request changes nothing. */
export function appendClarifyRequest(rows: Rows, payload: Payload): Rows {
  const requestId = textFromPayload(payload, 'request_id');
  const known = rows.some((row) => row.kind === 'clarify' && row.requestId === requestId);
  if (requestId === '' || known) return rows;
  const choices = Array.isArray(payload.choices) ? payload.choices.map(readText).filter((choice) => choice.trim()) : [];
  const row: ClarifyMessage = {
    id: `clarify-${requestId}`,
    role: 'agent',
    kind: 'clarify',
    requestId,
    question: textFromPayload(payload, 'question', 'text'),
    choices,
  };
  return insertAt(rows, rows.length, [row]);
}

/** Closes the question: it was answered, or its time is over. */
export function resolveClarifyRequest(rows: Rows, requestId: string, answer?: string): Rows {
  const index = rows.findLastIndex((row) => row.kind === 'clarify' && row.requestId === requestId);
  const row = rows[index];
  if (row?.kind !== 'clarify') return rows;
  return rows.with(index, { ...row, resolved: true, ...(answer !== undefined && { answer }) });
}
