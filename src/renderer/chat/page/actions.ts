import type { PreparedPrompt } from '../../../shared/history/items.ts';
import { t } from '../../i18n/index.ts';
import { toast } from '../../ui/index.ts';
import type { ComposerHandle } from '../composer/index.ts';
import {
  ContinuousChatBusyError,
  isModelOutage,
  isModelOutageNotSubmitted,
  MODEL_OUTAGE_NOT_SUBMITTED,
  type ModelOutageNotSubmitted,
  markActiveTurnFailed,
  QueuedSessionResumeNotSubmittedError,
  sendFailureText,
} from '../failures/index.ts';
import type { Sight } from '../questions/index.ts';
import type { SendOptions } from '../requests/index.ts';
import {
  type ActiveTurnRef,
  activateTurn,
  type BubbleMessage,
  type ChatAttachment,
  type ChatTurn,
  createTurn,
  endOfTurnRows,
  markActiveTurnInterrupted,
  withAsidesRead,
} from '../rows/index.ts';
import type { ChatRunActivity } from '../runs/index.ts';
import type { DashboardChatTransport, LegacyRoad, RedirectOutcome, Transcript } from '../transport/index.ts';
import type { PageStore } from './state.ts';

export interface ChatActionDeps {
  runId: string;
  activity: ChatRunActivity;
  activeTurn: ActiveTurnRef;
  transcript: Transcript;
  store: PageStore;
  composer(): ComposerHandle | null;
  /** Puts a message that didn't go out back into the field. */
  giveBack(prompt: string, attachments: readonly ChatAttachment[], turn?: ChatTurn): void;
  /** The tab's connection to the engine, as it is now. */
  transport(): Pick<
    DashboardChatTransport,
    'enabled' | 'sendMessage' | 'redirect' | 'abort' | 'view' | 'endOfBegunRows'
  >;
  legacy: Pick<LegacyRoad, 'view' | 'send' | 'abort' | 'forget' | 'requests'>;
  /** What the user has seen of a request for leave. */
  sight: Pick<Sight, 'lacks'>;
  turnUnderWay(): ChatTurn | null;
  /** Rejects when the chat's model is in outage. */
  checkModelHealth(): Promise<void>;
  /** Settles once it is known how to connect. */
  connected(): Promise<void>;
  /** Waits for a switch of the model that is under way; false when that fails. */
  modelSettled(): boolean | Promise<boolean>;
  canStartModelRequest(): boolean;
  /** Keeps a message for after the running turn. */
  enqueueMessage(text: string, attachments: readonly ChatAttachment[]): void;
  /** The turn that carries a request. */
  carry(requestId: string, turn: ChatTurn): void;
  /** Keeps what the user typed with the conversation, whose engine knows only the prompt that was made of it. */
  keepTyped(words: PreparedPrompt): void;
  /** Keeps with the conversation that the user has stopped this turn. */
  keepStop(turn: ChatTurn): void;
  /** Puts back what hasn't left for the engine, and gives its turns. */
  callBack(): readonly ChatTurn[];
}

interface Outcome {
  delivered: boolean;
  error?: string;
  notSubmitted?: ModelOutageNotSubmitted;
}

const DELIVERED: Outcome = { delivered: true };

/** What the user does to a conversation: send, steer, stop, approve. */
export function createChatActions(deps: ChatActionDeps) {
  const { runId, activity, activeTurn, transcript, store, legacy } = deps;
  let identity = 0;

  /** Shows the user's row and makes its turn the active one. */
  function begin(turn: ChatTurn, row: BubbleMessage, at = transcript.rows().length): ChatTurn {
    const active = activateTurn(turn, at);
    activeTurn.current = active;
    store.setIsLoading(true);
    transcript.update((rows) => rows.toSpliced(at, 0, row));
    return active;
  }

  /** What the user says to the running turn goes into it, above what stands beside it or waits for its end. */
  const endOfRunningTurn = () =>
    deps.transport().view().engineRunning
      ? deps.transport().endOfBegunRows()
      : endOfTurnRows(transcript.rows(), deps.turnUnderWay());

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
      if (isStale() || turn?.status === 'interrupted') return DELIVERED;
      if (!isOnRoute) {
        turn?.onVoiceReceipt?.('not-submitted');
        deps.giveBack(text, attachments, turn ?? undefined);
        return { delivered: false, error: t('modelChoice.heldBack') };
      }
      const transport = deps.transport();
      const result = transport.enabled && (await transport.sendMessage(text, attachments, queued, directModelPrompt));
      if (isStale() || result === true) return DELIVERED;
      if (isModelOutageNotSubmitted(result)) return { delivered: false, notSubmitted: result };
      if (turn?.status !== 'running') return DELIVERED;
      // A picture belongs to the turn that it interrupted, which ran on the dashboard.
      if (transport.enabled && turn.onImageInterjectionAccepted)
        return { delivered: false, error: t('turns.interjection.notSent') };
      await sendByLegacyRoad(turn, text, attachments, isStale);
      return DELIVERED;
    } catch (error) {
      if (isStale()) return DELIVERED;
      if (error instanceof ContinuousChatBusyError || error instanceof QueuedSessionResumeNotSubmittedError)
        throw error;
      if (isModelOutage(error))
        return { delivered: false, error: sendFailureText(error), notSubmitted: MODEL_OUTAGE_NOT_SUBMITTED };
      console.warn('[chat] send failed', error);
      return { delivered: false, error: sendFailureText(error) };
    } finally {
      activity.dispatching -= 1;
    }
  }

  /** Ends with the turn, whose failure the road shows by itself. */
  async function sendByLegacyRoad(
    turn: ChatTurn,
    text: string,
    attachments: readonly ChatAttachment[],
    isStale: () => boolean,
  ) {
    // The dashboard's transport has let go of it.
    activeTurn.current = turn;
    store.setIsLoading(true);
    if (text !== '/approve' && text !== '/deny') await deps.checkModelHealth();
    if (isStale() || turn.status !== 'running') return;
    await legacy.send(turn, text, attachments);
    if ([turn, null].includes(activeTurn.current) && !legacy.view.get().turn) end();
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
    if (!deps.canStartModelRequest()) return MODEL_OUTAGE_NOT_SUBMITTED;
    const { turn: given = createTurn('user'), typed } = options;
    const turn = begin(given, {
      ...userRow(given, typed ?? text, attachments),
      ...(typed !== undefined && { prompt: text }),
    });
    if (options.requestId !== undefined) deps.carry(options.requestId, turn);
    const begun = identity;
    const notSubmitted = await carryOut(turn, text, attachments, options);
    if (typed !== undefined && begun === identity) deps.keepTyped({ prompt: text, typed });
    return notSubmitted;
  }

  /** Gives the running turn another word. */
  async function handleRedirect(text: string): Promise<RedirectOutcome> {
    const words = text.trim();
    if (!words || !activity.claim()) return 'unsupported';
    const { enabled, redirect } = deps.transport();
    const outcome: RedirectOutcome =
      enabled && !legacy.view.get().turn
        ? await redirect(words).catch(() => 'unknown' as const)
        : await window.ostrelAPI.redirectChat(runId, words).catch(() => 'unsupported' as const);
    if (outcome === 'redirected' || outcome === 'queued') showRedirect(words);
    return outcome;
  }

  function showRedirect(words: string): void {
    transcript.update(withAsidesRead);
    transcript.update((rows) => rows.toSpliced(endOfRunningTurn(), 0, userRow(createTurn('user-redirect'), words, [])));
  }

  function handleAbort(): void {
    const unsent = new Set(deps.callBack().map(({ turnId }) => turnId));
    // The transport lets go of a turn that hasn't come to it yet, and that must not go out after this.
    const sending = activeTurn.current;
    const stopped = deps.turnUnderWay();
    if (stopped?.status === 'running') deps.keepStop(stopped);
    // The turn ends for the user, whether the engine hears of it or not.
    deps
      .transport()
      .abort()
      .catch(() => {});
    legacy.abort();
    for (const turn of [sending, activeTurn.current]) {
      if (turn?.status !== 'running') continue;
      turn.status = 'interrupted';
      transcript.update((rows) => markActiveTurnInterrupted(rows, turn));
    }
    // In the field they stand already.
    transcript.update((rows) =>
      unsent.size > 0 ? rows.filter((row) => !('turnId' in row && unsent.has(row.turnId ?? ''))) : rows,
    );
    end();
    setTimeout(() => deps.composer()?.focus(), 50);
  }

  /**
   * Answers what the agent asked leave for. The draft is the user's next message and stays. False: the user hasn't seen
   * yet what they would allow.
   */
  async function decide(decision: 'approve' | 'deny'): Promise<boolean> {
    const byLegacy = legacy.view.get().approval;
    const request = byLegacy ?? deps.transport().view().approval;
    const lacks = request && decision === 'approve' && deps.sight.lacks(request.id);
    if (lacks) toast(t(`chat.approval.${lacks}`), { id: 'approval-unseen', tone: 'warn' });
    if (lacks) return false;
    if (!activity.claim()) return true;
    deps.composer()?.focus(); // The pressed button goes.

    const text = `/${decision}`;
    const turn = createTurn(request ? `user-${decision}` : 'user');
    const row = { ...userRow(turn, text, []), ...(request && { localOnly: true }) };
    if (byLegacy) await decideByLegacy(decision, row);
    else if (request) await decideByDashboard(begin(turn, row, endOfRunningTurn()), text);
    // Without a request that waits it is a message like any other, which the engine stores.
    else if (store.get().loading) deps.enqueueMessage(text, []);
    else await carryOut(begin(turn, row), text);
    return true;
  }

  /** Without any wait before it: the answer is for what the user has seen, not for the next request. */
  async function decideByDashboard(turn: ChatTurn, text: string): Promise<void> {
    const isTaken = await deps.transport().sendMessage(text);
    if (isTaken === true && turn.status !== 'failed') return;
    if (activeTurn.current === turn) end();
    takeBackDecision(turn);
  }

  /** It didn't get through. A row that stayed would look as if the command had run, and failed. */
  function takeBackDecision({ turnId }: Pick<BubbleMessage, 'turnId'>): void {
    transcript.update((rows) => rows.filter((row) => !('turnId' in row && row.turnId === turnId)));
    const request = legacy.view.get().approval ?? deps.transport().view().approval;
    if (!request?.unreached) toast(t('chat.clarify.error'), { tone: 'bad' });
  }

  /** The turn that asks goes on: the answer is no turn of its own. */
  async function decideByLegacy(decision: 'approve' | 'deny', row: BubbleMessage): Promise<void> {
    transcript.update((rows) => rows.toSpliced(endOfRunningTurn(), 0, row));
    if (!(await legacy.requests.decide(decision === 'approve' ? 'once' : 'deny'))) takeBackDecision(row);
  }

  return {
    handleSend,
    handleRedirect,
    /** The running turn has taken these words. */
    showRedirect,
    handleAbort,
    handleApprove: () => decide('approve'),
    handleDeny: () => decide('deny'),
    decide,
    /** Gives a test whether the user, and the chat, are still those of this moment. */
    lease(): () => boolean {
      const begun = identity;
      return () => begun === identity;
    },
    /** The user is another, or their data lies elsewhere: what is under way no longer concerns this tab. */
    changeIdentity(): void {
      identity += 1;
      legacy.forget();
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
