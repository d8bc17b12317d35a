import { listOf } from '../../../../shared/record.ts';
import { type ClarifyMessage, questionRow } from '../../rows/index.ts';
import { type Payload, readText, textFromPayload } from '../payloads/text.ts';
import type { Rows } from '../transcript.ts';

/** Shows the agent's question. A repeated request changes nothing. */
export function appendClarifyRequest(rows: Rows, payload: Payload): Rows {
  const requestId = textFromPayload(payload, 'request_id');
  const known = rows.some((row) => row.kind === 'clarify' && row.requestId === requestId);
  if (requestId === '' || known) return rows;
  const choices = listOf(payload.choices).map(readText);
  return [...rows, questionRow(requestId, textFromPayload(payload, 'question', 'text'), choices)];
}

export type QuestionEnd = Pick<ClarifyMessage, 'answer' | 'unanswered'>;

/** Closes the question: with the user's answer, without one when its time is over, or as left unanswered. */
export function resolveClarifyRequest(rows: Rows, requestId: string, end: QuestionEnd = {}): Rows {
  const index = rows.findLastIndex((row) => row.kind === 'clarify' && row.requestId === requestId);
  const row = rows[index];
  if (row?.kind !== 'clarify') return rows;
  return rows.with(index, { ...row, resolved: true, ...end });
}
