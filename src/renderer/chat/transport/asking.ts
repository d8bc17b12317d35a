import { CLOSED_TAB_ANSWER } from '../../../shared/chat/question.ts';
import { t } from '../../i18n/index.ts';
import { approvalRequest, hasRunningStep, markDenied } from './approval.ts';
import { closeQuestion } from './close-question.ts';
import type { Connection } from './connection.ts';
import { readNewestItems } from './history.ts';
import { type Payload, stableStringify, textFromPayload, trimmedText } from './payloads/text.ts';
import { refuseSecrets, withdrawSecrets } from './secrets.ts';
import { nobodyWaits } from './session/errors.ts';
import type { Tab } from './tab.ts';
import type { AnswerOutcome, ApprovalRequest } from './types.ts';

/** The agent asks the user something. The next message is the answer. */
export function askQuestion(tab: Tab, connection: Connection, payload: Payload): void {
  const question = trimmedText(payload, 'request_id');
  if (question === '') return;
  tab.setAsking({ question });
  tab.options.setToolProgress(null);
  if (tab.options.runActivity?.backgroundClosed) void skipPendingClarification(tab, connection);
}

export function expireQuestion(tab: Tab, payload: Payload): void {
  closeQuestion(tab, trimmedText(payload, 'request_id'));
}

/** Closes the card, unless the answer didn't get through: then it fails, and the question still waits. */
export async function answerQuestion(
  tab: Tab,
  connection: Connection,
  requestId: string,
  answer: string,
): Promise<AnswerOutcome> {
  const { identity } = tab;
  const client = await connection.ensure();
  const { status } = await client.request('clarify.respond', { request_id: requestId, answer }).catch((error) => {
    if (nobodyWaits(error)) return { status: 'expired' };
    throw error;
  });
  if (status !== 'ok' && status !== 'expired') {
    throw new Error('Unexpected clarify.respond response; please retry your answer.');
  }
  if (identity === tab.identity) closeQuestion(tab, requestId, status === 'ok' ? { answer } : {});
  return status === 'ok' ? 'taken' : 'over';
}

/** Nobody will answer any more: the agent decides by itself, and does nothing that nobody allowed. */
export async function skipPendingClarification(tab: Tab, connection: Connection): Promise<void> {
  const { client } = connection;
  const { question, approval } = tab.asking;
  refuseSecrets(tab, connection);
  if (!client) return;
  if (approval) {
    tab.setAsking({ approval: null });
    const refusal = { session_id: tab.session.id ?? '', choice: 'deny', all: false } as const;
    client.request('approval.respond', refusal).catch(() => {});
  }
  if (question === null) return;
  try {
    await client.request('clarify.respond', { request_id: question, answer: CLOSED_TAB_ANSWER });
    closeQuestion(tab, question);
  } catch {
    // The engine's own time limit ends the question.
  }
}

/** The agent may go on only if the user agrees. */
export function askApproval(tab: Tab, connection: Connection, payload: Payload): void {
  if (tab.session.id === null) return;
  const reason = textFromPayload(payload, 'description', 'message', 'text');
  const command = textFromPayload(payload, 'command');
  const request = approvalRequest(tab.options.transcript.rows(), reason, command);
  const text = request.text || stableStringify(payload);
  tab.setAsking({ approval: { ...request, text } });
  tab.options.setToolProgress(null);
  if (tab.options.runActivity?.backgroundClosed) void skipPendingClarification(tab, connection);
}

/** Fails when the answer didn't reach the engine. The request then still waits, unless its session is gone. */
export async function answerApproval(tab: Tab, connection: Connection, choice: 'once' | 'deny'): Promise<void> {
  const { session } = tab;
  const { approval } = tab.asking;
  if (!approval) return;
  const turn = tab.turns.executing?.turn;
  // Gone at once: a second press would allow what the agent asks next.
  tab.setAsking({ approval: null });
  try {
    const client = await connection.ensure();
    const isOver = tab.missed !== 'nothing' && (await hasStepEnded(tab, approval));
    if (session !== tab.session || session.id === null) throw new Error(t('errors.endUnheard'));
    // The engine takes an answer for whatever it asks by now, which the user may not have seen.
    if (isOver || tab.asking.approval) return;
    await client.request('approval.respond', { session_id: session.id, choice, all: false });
  } catch (error) {
    const stillWaits = session === tab.session && turn === tab.turns.executing?.turn;
    if (stillWaits && !tab.asking.approval) tab.setAsking({ approval: { ...approval, unreached: true } });
    throw error;
  }
  if (choice === 'deny') tab.options.transcript.update((rows) => markDenied(rows, approval));
  // The answer's own turn was the active one until now.
  tab.setAsking({});
}

/** Whether the store knows that an earlier answer, whose receipt was lost, has arrived after all. */
async function hasStepEnded({ conversation, options }: Tab, { callId }: ApprovalRequest): Promise<boolean> {
  if (callId === undefined) return false;
  const stored = await readNewestItems(conversation.storedId, options.profile);
  return stored.some((item) => item.kind === 'tool_result' && item.callId === callId);
}

/** What the agent says between its steps: it waits for nothing then. */
export const SPOKEN = ['message.delta', 'reasoning.delta', 'reasoning.available', 'message.interim'];

/** The engine has given up waiting: the step that needed the answer is over, or the agent speaks again. */
export function withdrawOverdue(tab: Tab, type: string, payload: Payload): void {
  const { approval, secrets } = tab.asking;
  const stepEnded = type === 'tool.complete';
  if (approval?.callId && stepEnded && payload.tool_id === approval.callId) tab.setAsking({ approval: null });
  if (secrets.length === 0) return;
  if (SPOKEN.includes(type) || (stepEnded && !hasRunningStep(tab.options.transcript.rows()))) withdrawSecrets(tab);
}
