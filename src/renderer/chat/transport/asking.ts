import { DASHBOARD_ERROR } from '../../../shared/dashboard/protocol.ts';
import { t } from '../../i18n/index.ts';
import { closeQuestion } from './close-question.ts';
import type { Connection } from './connection.ts';
import { type Payload, stableStringify, textFromPayload, trimmedText } from './payloads/text.ts';
import { errorCode, errorMessage } from './session/errors.ts';
import type { Tab } from './tab.ts';
import type { AnswerOutcome } from './types.ts';

const SKIPPED_ANSWER = '标签已关闭，本次澄清已跳过。';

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
    const nobodyWaits =
      errorCode(error) === DASHBOARD_ERROR.busy || /no pending answer request/i.test(errorMessage(error));
    if (nobodyWaits) return { status: 'expired' };
    throw error;
  });
  if (status !== 'ok' && status !== 'expired') {
    throw new Error('Unexpected clarify.respond response; please retry your answer.');
  }
  if (identity === tab.identity) closeQuestion(tab, requestId, status === 'ok' ? { answer } : {});
  return status === 'ok' ? 'taken' : 'over';
}

/** Nobody will answer any more: the agent decides by itself. */
export async function skipPendingClarification(tab: Tab, { client }: Connection): Promise<void> {
  const { question } = tab.asking;
  if (question === null || !client) return;
  try {
    await client.request('clarify.respond', { request_id: question, answer: SKIPPED_ANSWER });
    closeQuestion(tab, question);
  } catch {
    // The engine's own time limit ends the question.
  }
}

/** The agent may go on only if the user agrees. */
export function askApproval(tab: Tab, connection: Connection, payload: Payload): void {
  const { id } = tab.session;
  if (id === null) return;
  if (tab.options.runActivity?.backgroundClosed) {
    // Without an answer the engine waits, and does nothing that nobody allowed.
    connection.client?.request('approval.respond', { session_id: id, choice: 'deny', all: false }).catch(() => {});
    return;
  }
  tab.setAsking({ approval: { sessionId: id, text: approvalText(payload) } });
  tab.options.setToolProgress(null);
}

/** What the user is asked to allow, in the request's own words. */
function approvalText(payload: Payload): string {
  const texts = [textFromPayload(payload, 'description', 'message', 'text'), textFromPayload(payload, 'command')];
  return texts.filter(Boolean).join('\n') || stableStringify(payload);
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
    if (session !== tab.session) throw new Error(t('errors.connectionLost'));
    await client.request('approval.respond', { session_id: approval.sessionId, choice, all: false });
  } catch (error) {
    const stillWaits = session === tab.session && turn === tab.turns.executing?.turn;
    if (stillWaits && !tab.asking.approval) tab.setAsking({ approval });
    throw error;
  }
  // The answer's own turn was the active one until now.
  tab.setAsking({});
}

/** A password or key asked of a closed tab is refused, so that the turn can go on without it. */
export function answerForAbsentUser(tab: Tab, payload: Payload, { client }: Connection, type: string): void {
  const request_id = trimmedText(payload, 'request_id');
  if (!tab.options.runActivity?.backgroundClosed || request_id === '' || !client) return;
  const answered =
    type === 'sudo.request'
      ? client.request('sudo.respond', { request_id, password: '' })
      : client.request('secret.respond', { request_id, value: '' });
  answered.catch(() => {}); // The engine's own time limit ends it as well.
}
