import { setTimeout as wait } from 'node:timers/promises';
import type { Caller } from '../../platform/types.ts';
import type { LegacyAnswer } from '../../shared/chat/legacy-road.ts';
import type { ChatToolEvent } from '../../shared/chat/tool-event.ts';
import { enginePlace } from '../engine-state/index.ts';
import { persistPromptImageAttachments } from '../history/index.ts';
import { claimNewConversation } from './claim.ts';
import type { createNotices } from './notice.ts';
import {
  type ChatRunHandle,
  type ChatStreamCallbacks,
  NAMED_WITHIN_MS,
  type Transport,
  type Turn,
  TurnFailure,
} from './turn.ts';

const CLAIM_MS = 5000;

/** One turn as the page knows it, from the request until its end. */
export interface ChatRun {
  readonly id: string;
  readonly profile: string;
  readonly turnId?: string;
  readonly from: Caller;
  /** The data root is still the one of the request. */
  sameRoot(): boolean;
  /** And so are the connection settings. */
  sameEngine(): boolean;
  /** False once it was aborted by its id, or another run has taken that. */
  isRegistered(): boolean;
  readonly stopping: AbortController;
  handle?: ChatRunHandle | undefined;
  /** The questions that wait for the user, in their order: several can have one request id. */
  readonly pendingClarify: PendingQuestion[];
}

interface PendingQuestion {
  requestId: string;
  respond(answer: string): Promise<unknown>;
}

export interface RunParts {
  sendMessage: Transport;
  notices: ReturnType<typeof createNotices>;
}

/** Sends the turn and tells the page of it. Settles after the last event; when the run is aborted, once its conversation has a name. */
export async function carryRun(
  run: ChatRun,
  asked: Omit<Turn, 'signal'>,
  { sendMessage, notices }: RunParts,
): Promise<LegacyAnswer> {
  const { signal } = run.stopping;
  const began = performance.now();
  const sentAt = Date.now() / 1000;
  const answer = { response: '', sessionId: '' };
  const deliver = (channel: string, ...values: unknown[]) =>
    run.sameRoot() && run.isRegistered() && run.from.send(channel, run.id, ...values);
  /** Nobody reads the answer any more: the agent must not go on unseen. */
  const deliverOrAbort = (channel: string, text: string) => void (deliver(channel, text) || run.stopping.abort());

  const isOnItsEngine = () => run.sameRoot() && run.sameEngine();
  let claiming: Promise<void> | undefined;

  const callbacks: ChatStreamCallbacks = {
    onChunk(text) {
      answer.response += text;
      deliverOrAbort('chat-chunk', text);
    },
    onReasoningChunk: (text) => deliverOrAbort('chat-reasoning-chunk', text),
    onSessionStarted(sessionId) {
      if (!sessionId || sessionId === answer.sessionId) return;
      if (!answer.sessionId && sessionId !== asked.resumeSessionId) {
        claiming = claimNewConversation(sessionId, run.profile, isOnItsEngine);
      }
      answer.sessionId = sessionId;
      deliver('chat-session-started', sessionId);
    },
    onToolProgress: (progress) => deliver('chat-tool-progress', progress),
    onToolEvent: (event) => deliver('chat-tool-event', boundChatToolEventForRenderer(event)),
    onUsage: (usage) => deliver('chat-usage', usage),
    onClarify(question, respond) {
      run.pendingClarify.push({ requestId: question.requestId, respond });
      deliver('chat-clarify-request', question);
    },
    onHandle(handle) {
      run.handle = handle;
    },
  };

  /** Nobody waits for it: the page shows them already. */
  function keepImages(): void {
    const { message: text, attachments, profile, resumeSessionId } = asked;
    const sessionId = answer.sessionId || resumeSessionId;
    if (!sessionId || !run.sameEngine()) return;
    persistPromptImageAttachments(sessionId, { text, attachments, sentAt }, profile).catch((error) =>
      console.warn('[sessions] Failed to persist prompt image attachments:', error),
    );
  }

  try {
    const aborted = new Promise((resolve) => signal.addEventListener('abort', resolve));
    const carried = sendMessage({ ...asked, signal }, callbacks);
    await Promise.race([aborted, carried]);
    const isNameless = signal.aborted && run.handle && !(asked.resumeSessionId || answer.sessionId);
    if (isNameless) await Promise.race([carried.catch(() => {}), wait(NAMED_WITHIN_MS, undefined, { ref: false })]);
    // The sidebar reads its list when the turn ends, and a short one is over before a host has heard of the claim.
    if (enginePlace() === 'ssh') await Promise.race([aborted, claiming, wait(CLAIM_MS, undefined, { ref: false })]);
  } catch (failure) {
    if (!run.sameRoot()) throw new Error('root-locked');
    // The engine keeps the question of a turn that fails, too.
    keepImages();
    if (failure instanceof TurnFailure) {
      const { message, orgId } = failure;
      deliver('chat-error', message, ...(orgId && run.turnId ? [{ orgId, turnId: run.turnId }] : []));
      notices.failed(message);
    }
    throw failure;
  }

  if (!run.sameRoot()) throw new Error('root-locked');
  keepImages();
  deliver('chat-done', answer.sessionId);
  if (!signal.aborted) notices.done(answer.response, performance.now() - began);
  return signal.aborted && !run.handle ? { ...answer, unsent: true } : answer;
}

const LONGEST_TEXT = 64_000;

/** A tool may answer megabytes; the whole of it is read from the store when somebody opens it. */
function boundChatToolEventForRenderer(event: ChatToolEvent): ChatToolEvent {
  const cut = (value: unknown) => (typeof value === 'string' ? value.slice(0, LONGEST_TEXT).toWellFormed() : value);
  return Object.fromEntries(
    Object.entries(event).map(([name, value]) => [name, cut(value)]),
  ) as unknown as ChatToolEvent;
}
