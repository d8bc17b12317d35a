import { CLOSED_TAB_ANSWER, QUESTION_TOOL } from '../../../shared/chat/question.ts';
import type { DashboardSocket } from '../../../shared/dashboard/socket.ts';
import { t } from '../../i18n/index.ts';
import { askedStep, hasRunningStep, markDenied, storedStep, withOthers, withoutSteps, withSteps } from './approval.ts';
import { closeQuestion } from './close-question.ts';
import type { Connection } from './connection.ts';
import { ensureLineForAnswer } from './dead-line.ts';
import { readStoredEnd } from './history.ts';
import { type Payload, stableStringify, textFromPayload, trimmedText } from './payloads/text.ts';
import { refuseSecrets, withdrawSecrets } from './secrets.ts';
import { nobodyWaits } from './session/errors.ts';
import { openSessionId, type Tab } from './tab.ts';
import { replacePassing } from './turn-failure.ts';
import type { AnswerOutcome, ApprovalRequest, AskedStep } from './types.ts';

/** The agent asks the user something. The next message is the answer to what was asked first. */
export function askQuestion(tab: Tab, connection: Connection, payload: Payload): void {
  const question = trimmedText(payload, 'request_id');
  if (question === '') return;
  tab.setAsking({ questions: [...tab.asking.questions.filter((it) => it !== question), question] });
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
  const client = await ensureLineForAnswer(tab, connection);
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
  const { questions, approval } = tab.asking;
  refuseSecrets(tab, connection);
  if (!client) return;
  if (approval) {
    tab.setAsking({ approval: null });
    decide(tab, client, approval.steps, 'deny').catch(() => {});
  }
  for (const question of questions) {
    try {
      await client.request('clarify.respond', { request_id: question, answer: CLOSED_TAB_ANSWER });
      closeQuestion(tab, question);
    } catch {
      // The engine's own time limit ends the question.
    }
  }
}

/** The agent may go on only if the user agrees. */
export function askApproval(tab: Tab, connection: Connection, payload: Payload): void {
  if (tab.session.id === null) return;
  const { approval } = tab.asking;
  const reason = textFromPayload(payload, 'description', 'message', 'text');
  const command = textFromPayload(payload, 'command');
  const step = askedStep(tab.options.transcript.rows(), approval, reason, command);
  const isBlank = !step.text && !step.reason;
  tab.setAsking({ approval: withSteps(approval, isBlank ? { ...step, text: stableStringify(payload) } : step) });
  tab.options.setToolProgress(null);
  if (tab.options.runActivity?.backgroundClosed) void skipPendingClarification(tab, connection);
}

/** Fails when the answer didn't reach the engine. What it was for then still waits, unless its turn is over. */
export async function answerApproval(tab: Tab, connection: Connection, choice: 'once' | 'deny'): Promise<void> {
  const { approval, deciding: earlier } = tab.asking;
  if (!approval) return;
  // Should that answer not have arrived, both are asked again: the engine would take this one for what it asked first.
  if (earlier) throw new Error(t('chat.clarify.error'));
  // Gone at once: a second press would allow what the agent asks next.
  tab.setAsking({ approval: null, deciding: approval });
  let answered: readonly AskedStep[] = [];
  let unreached: ApprovalRequest['unreached'] = true;
  try {
    const client = await ensureLineForAnswer(tab, connection);
    if (!tab.asking.deciding) throw new Error(t('errors.endUnheard'));
    const unseen = tab.missed === 'nothing' ? [] : await forgetEndedSteps(tab);
    const { deciding, approval: further } = tab.asking;
    // The engine takes an answer for whatever it asks by now, which the user may not have seen.
    if (unseen?.length !== 0 && choice === 'once') unreached = 'unseen';
    if (deciding && unseen && unreached === 'unseen') tab.setAsking({ deciding: withOthers(deciding, unseen) });
    if (deciding && (further || unreached === 'unseen')) throw new Error(t('chat.clarify.error'));
    answered = deciding?.steps ?? [];
    await decide(tab, client, answered, choice);
  } catch (error) {
    const { deciding, approval: further } = tab.asking;
    const left = deciding && further ? withSteps(deciding, ...further.steps) : deciding;
    tab.setAsking({ approval: left ? { ...left, unreached } : further, deciding: null });
    throw error;
  }
  if (choice === 'deny') tab.options.transcript.update((rows) => markDenied(rows, answered));
  // The answer's own turn was the active one until now.
  tab.setAsking({ deciding: null });
}

/** Once for each step, since an answer names none. */
async function decide(tab: Tab, client: DashboardSocket, steps: readonly AskedStep[], choice: 'once' | 'deny') {
  const answer = { session_id: openSessionId(tab), choice, all: false } as const;
  await Promise.all(steps.map(() => client.request('approval.respond', answer)));
}

/**
 * The store may know that an earlier answer, whose receipt was lost, has arrived after all. Gives the steps that may wait,
 * too, since they could have asked while the line was lost, and that aren't shown yet; nothing when nobody can tell.
 */
async function forgetEndedSteps(tab: Tab): Promise<AskedStep[] | undefined> {
  const stored = await readStoredEnd(tab.conversation.storedId, tab.options.profile);
  if (!stored) return undefined;
  const ended = stored.flatMap((item) => (item.kind === 'tool_result' ? item.callId : []));
  tab.setAsking({ deciding: withoutSteps(tab.asking.deciding, ({ callId }) => !!callId && ended.includes(callId)) });
  const ofTurn = stored.slice(stored.findLastIndex(({ kind }) => kind === 'user') + 1);
  const open = ofTurn.flatMap((item) =>
    item.kind === 'tool_call' && item.name !== QUESTION_TOOL && !ended.includes(item.callId) ? storedStep(item) : [],
  );
  const { executing } = tab.turns;
  const wasHeard = executing?.engineTurnId !== undefined && !executing.torn;
  const { steps = [], others = [] } = tab.asking.deciding ?? {};
  if (wasHeard || open.length <= steps.length) return [];
  const shown = [...steps, ...others].map(({ callId }) => callId);
  return open.filter(({ callId }) => !shown.includes(callId));
}

/** What the agent says between its steps: it waits for nothing then. */
export const SPOKEN = ['message.delta', 'reasoning.delta', 'reasoning.available', 'message.interim'];

/** The engine has given up waiting: the step that needed the answer is over, or the agent speaks again. */
export function withdrawOverdue(tab: Tab, type: string, payload: Payload): void {
  const { approval, deciding, secrets } = tab.asking;
  const stepEnded = type === 'tool.complete';
  if (stepEnded && (approval || deciding)) {
    const isOver = ({ callId }: AskedStep) => callId !== undefined && callId === payload.tool_id;
    tab.setAsking({ approval: withoutSteps(approval, isOver), deciding: withoutSteps(deciding, isOver) });
  }
  if (secrets.length === 0 && !tab.mayAsk) return;
  if (!SPOKEN.includes(type) && !(stepEnded && !hasRunningStep(tab.options.transcript.rows()))) return;
  withdrawSecrets(tab);
  if (!tab.mayAsk) return;
  tab.mayAsk = false;
  tab.options.setToolProgress(null);
  replacePassing(tab, 'mayAsk', 'connectionLost');
}
