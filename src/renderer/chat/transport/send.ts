import type { ChatTurn } from '../rows/index.ts';
import { answerApproval } from './asking.ts';

import type { Connection } from './connection.ts';
import { awaitStop } from './lost-work.ts';
import { DashboardReachableError, errorMessage } from './session/errors.ts';
import { dashboardPromptTextForAttachments } from './submit/attachments.ts';
import { endFailedSend, failSend, leaveToOtherRoad } from './submit/failed-send.ts';
import { submitPrompt } from './submit/prompt.ts';
import type { Tab } from './tab.ts';
import { prepare, resumeQueue } from './turns.ts';
import type { Message, Prompt, SendResult } from './types.ts';

const ATTACHMENTS_UNSUPPORTED =
  'Dashboard chat supports image attachments only in this build. Use Auto or Legacy for mixed file attachments.';

/** Carries the active turn's message to the engine, behind those that are on their way already. */
export async function sendMessage(tab: Tab, connection: Connection, message: Message): Promise<SendResult> {
  const { activeTurnRef, enabled } = tab.options;
  const turn = activeTurnRef.current;
  if (!enabled) return false;
  if (!turn) throw new Error('sendMessage needs an active turn');

  // What waited was written before this request.
  const decision = message.directModelPrompt || message.queued ? undefined : APPROVAL_DECISIONS.get(message.text);
  if (tab.asking.approval && decision) return decideApproval(tab, connection, turn, decision);
  if (!message.queued) tab.setTurns(resumeQueue(tab.turns));
  tab.setTurns(prepare(tab.turns, turn));

  const { identity } = tab;
  return tab.inLine(async () => {
    await awaitStop(tab);
    const wanted = identity === tab.identity && turn.status === 'running';
    return wanted ? sendPrompt(tab, connection, turn, message) : true;
  });
}

async function sendPrompt(tab: Tab, connection: Connection, turn: ChatTurn, message: Message): Promise<SendResult> {
  const { identity, options } = tab;
  const { attachments } = message;
  const text = dashboardPromptTextForAttachments(message.text, attachments);
  const prompt: Prompt = { turn, text: text ?? '', attachments, stage: 'connecting' };
  const refuse = (code: string) => endFailedSend(tab, message, prompt, new DashboardReachableError(code));
  const farFolder = options.connectionMode !== 'local' && attachments.some((it) => it.kind === 'folder-ref');
  if (farFolder) return refuse('remote-mode-folder');
  if (text === null)
    return options.fallbackOnUnavailable ? leaveToOtherRoad(tab, turn) : refuse(ATTACHMENTS_UNSUPPORTED);

  try {
    await submitPrompt(tab, connection, prompt);
    return true;
  } catch (error) {
    // After a stop, or a change of account, the failure is nobody's business any more.
    if (identity !== tab.identity || turn.status === 'interrupted') return true;
    // It left before the connection was lost: whoever connects anew follows it.
    if (!tab.turns.preparing.includes(turn)) return true;
    return endFailedSend(tab, message, prompt, error);
  }
}

const APPROVAL_DECISIONS = new Map<string, 'once' | 'deny'>([
  ['/approve', 'once'],
  ['/deny', 'deny'],
]);

/** A decision that doesn't arrive leaves the request waiting, so that the user can decide again. */
async function decideApproval(tab: Tab, connection: Connection, turn: ChatTurn, choice: 'once' | 'deny') {
  const { identity } = tab;
  try {
    await answerApproval(tab, connection, choice);
  } catch (error) {
    if (identity === tab.identity) failSend(tab, turn, errorMessage(error));
  }
  return true;
}
