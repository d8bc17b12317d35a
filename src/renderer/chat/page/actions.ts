import { t } from '../../i18n/index.ts';
import { toast } from '../../ui/index.ts';
import type { ComposerHandle } from '../composer/index.ts';
import {
  ContinuousChatBusyError,
  isModelOutageNotSubmitted,
  MODEL_OUTAGE_NOT_SUBMITTED,
  type ModelOutageNotSubmitted,
  markActiveTurnFailed,
  QueuedSessionResumeNotSubmittedError,
  sendFailureText,
} from '../failures/index.ts';
import type { SendOptions } from '../requests/index.ts';
import {
  type ActiveTurnRef,
  activateTurn,
  type BubbleMessage,
  type ChatAttachment,
  type ChatTurn,
  createTurn,
  markActiveTurnInterrupted,
} from '../rows/index.ts';
import type { ChatRunActivity } from '../runs/index.ts';
import type { DashboardChatTransport, RedirectOutcome, Transcript } from '../transport/index.ts';
import type { PageStore } from './state.ts';

export interface ChatActionDeps {
  runId: string;
  activity: ChatRunActivity;
  activeTurn: ActiveTurnRef;
  transcript: Transcript;
  store: PageStore;
  composer(): ComposerHandle | null;
  /** The tab's connection to the engine, as it is now. */
  transport(): Pick<
    DashboardChatTransport,
    'enabled' | 'sendMessage' | 'redirect' | 'abort' | 'answerQuestion' | 'view'
  >;
  /** Settles once it is known how to connect. */
  connected(): Promise<void>;
  /** Waits for a switch of the model that is under way; false when that fails. */
  modelSettled(): boolean | Promise<boolean>;
  canStartModelRequest(): boolean;
  /** Keeps a message for after the running turn. */
  enqueueMessage(text: string, attachments: readonly ChatAttachment[]): void;
}

interface Outcome {
  delivered: boolean;
  error?: string;
  notSubmitted?: ModelOutageNotSubmitted;
}

const DELIVERED: Outcome = { delivered: true };

/** What the user does to a conversation: send, steer, stop, approve. */
export function createChatActions(deps: ChatActionDeps) {
  const { runId, activity, activeTurn, transcript, store } = deps;
  let identity = 0;

  /** Shows the user's words and makes their turn the active one. */
  function begin(turn: ChatTurn, content: string, attachments: readonly ChatAttachment[] = []): ChatTurn {
    const active = activateTurn(turn, transcript.rows().length);
    activeTurn.current = active;
    store.setIsLoading(true);
    transcript.update((rows) => [...rows, userRow(turn, content, attachments)]);
    return active;
  }

  /** Hands a text to the engine. An answer for another identity or a closing tab counts as delivered: nobody asks any more. */
  async function deliver(
    text: string,
    attachments: readonly ChatAttachment[] = [],
    { queued, directModelPrompt }: SendOptions = {},
  ): Promise<Outcome> {
    if (!activity.claim()) return DELIVERED;
    const begun = identity;
    const isStale = () => begun !== identity || activity.closing;
    activity.dispatching += 1;
    try {
      const turn = activeTurn.current;
      await deps.connected();
      const isOnRoute = await deps.modelSettled();
      if (isStale()) return DELIVERED;
      if (!isOnRoute) {
        turn?.onVoiceReceipt?.('not-submitted');
        deps.composer()?.restoreDraftIfEmpty(text, attachments);
        return { delivered: false, error: t('modelChoice.heldBack') };
      }
      const transport = deps.transport();
      const result = transport.enabled && (await transport.sendMessage(text, attachments, queued, directModelPrompt));
      if (isStale() || result === true) return DELIVERED;
      return isModelOutageNotSubmitted(result) ? { delivered: false, notSubmitted: result } : { delivered: false };
    } catch (error) {
      if (isStale()) return DELIVERED;
      if (error instanceof ContinuousChatBusyError || error instanceof QueuedSessionResumeNotSubmittedError)
        throw error;
      console.warn('[chat] send failed', error);
      return { delivered: false, error: sendFailureText(error) };
    } finally {
      activity.dispatching -= 1;
    }
  }

  /** Delivers the turn's text, or shows why that failed. */
  async function carryOut(
    turn: ChatTurn,
    ...delivery: Parameters<typeof deliver>
  ): Promise<ModelOutageNotSubmitted | undefined> {
    const { delivered, error, notSubmitted } = await deliver(...delivery);
    if (!delivered) fail(turn, error);
    return notSubmitted;
  }

  function fail(turn: ChatTurn, error = t('errors.sendFailed')) {
    if (activeTurn.current !== turn) return;
    if (turn.status !== 'failed') {
      turn.status = 'failed';
      transcript.update((rows) => markActiveTurnFailed(rows, error, turn, { managedRelay: false }));
    }
    end();
  }

  function end() {
    activeTurn.current = null;
    store.setIsLoading(false);
  }

  async function handleSend(
    text: string,
    attachments: readonly ChatAttachment[] = [],
    options: SendOptions = {},
  ): Promise<ModelOutageNotSubmitted | undefined> {
    if (!text && attachments.length === 0) return undefined;
    if (!options.skipLoadingCheck && store.get().loading) {
      deps.enqueueMessage(text, attachments);
      return undefined;
    }
    const isAnswer = !options.directModelPrompt && (text === '/approve' || text === '/deny');
    if (!isAnswer && !deps.canStartModelRequest()) return MODEL_OUTAGE_NOT_SUBMITTED;
    const turn = begin(options.turn ?? createTurn('user'), text, attachments);
    return carryOut(turn, text, attachments, options);
  }

  /** Takes what was typed as the answer to the agent's question. False: nobody waits for it, so it is a message. */
  async function handleAnswer(text: string, attachments: readonly ChatAttachment[]): Promise<boolean> {
    const { view, answerQuestion } = deps.transport();
    const { question } = view();
    if (question === null) return false;
    let unsent = '';
    try {
      // Files alone say nothing, and to the engine an empty answer means "decide yourself".
      if (text !== '' && (await answerQuestion(question, text)) === 'over') return false;
      if (attachments.length > 0) toast(t('chat.clarify.attachmentsKept'), { tone: 'warn' });
    } catch {
      // The question still waits, and so does the text.
      toast(t('chat.clarify.error'), { tone: 'bad' });
      unsent = text;
    }
    // An answer is text alone. Its files wait in the composer for the next message.
    if (unsent !== '' || attachments.length > 0) deps.composer()?.restoreDraftIfEmpty(unsent, attachments);
    return true;
  }

  /** Gives the running turn another word. */
  async function handleRedirect(text: string): Promise<RedirectOutcome> {
    const words = text.trim();
    if (!words || !activity.claim()) return 'unsupported';
    const { enabled, redirect } = deps.transport();
    const outcome = enabled ? await redirect(words).catch((): RedirectOutcome => 'unknown') : 'unsupported';
    if (outcome === 'redirected' || outcome === 'queued') {
      transcript.update((rows) => [...rows, userRow(createTurn('user-redirect'), words, [])]);
    }
    return outcome;
  }

  function handleAbort(): void {
    // The turn ends for the user, whether the engine hears of it or not.
    deps
      .transport()
      .abort()
      .catch(() => {});
    window.ostrelAPI.abortChat(runId).catch(() => {});
    const turn = activeTurn.current;
    if (turn) {
      turn.status = 'interrupted';
      transcript.update((rows) => markActiveTurnInterrupted(rows, turn));
    }
    end();
    setTimeout(() => deps.composer()?.focus(), 50);
  }

  /** Answers what the agent asked leave for. The draft is the user's next message and stays. */
  async function answerApproval(prefix: 'user-approve' | 'user-deny', answer: '/approve' | '/deny'): Promise<void> {
    if (!activity.claim()) return;
    deps.composer()?.focus(); // The pressed button goes.
    await carryOut(begin(createTurn(prefix), answer), answer);
  }

  return {
    handleSend,
    handleAnswer,
    handleRedirect,
    handleAbort,
    handleApprove: () => answerApproval('user-approve', '/approve'),
    handleDeny: () => answerApproval('user-deny', '/deny'),
    /** The user is another, or their data lies elsewhere: what is under way no longer concerns this tab. */
    changeIdentity(): void {
      identity += 1;
      end();
    },
    stop(): void {
      identity += 1;
    },
  };
}

function userRow(turn: ChatTurn, content: string, attachments: readonly ChatAttachment[]): BubbleMessage {
  return {
    id: turn.userId,
    role: 'user',
    content,
    turnId: turn.turnId,
    timestamp: Date.now(),
    ...(attachments.length > 0 && { attachments }),
  };
}
