import { toast } from '../../ui/index.ts';
import type { ComposerHandle } from '../composer/index.ts';
import { createRequestQueue, createSubmissions } from '../requests/index.ts';
import { createSwitchBarrier } from '../route/index.ts';
import type { ActiveTurnRef, ChatAttachment, ChatMessage } from '../rows/index.ts';
import type { ChatRunActivity, TabCloseWork } from '../runs/index.ts';
import { all, onWindowEvent } from '../subscriptions.ts';
import { createTranscript, type DashboardChatTransport } from '../transport/index.ts';
import { createChatActions } from './actions.ts';
import { createReservation } from './reservation.ts';
import { createPageStore } from './state.ts';
import { isInTurn, type Work, workOf } from './work.ts';

/** What changes around a page while its work goes on. */
export interface Surroundings {
  transport: DashboardChatTransport;
  /** The connection's settings have been read, so that messages know their way. */
  connected: boolean;
  /** The model is in outage. */
  outage: boolean;
  backendUpdating: boolean;
}

export interface PageInit {
  runId: string;
  activity: ChatRunActivity;
  initialMessages?: readonly ChatMessage[];
  initialSessionId: string | null;
}

/** One chat tab at work: its rows, its queue, and what the user can do. Lives as long as its page. */
export type ChatPage = ReturnType<typeof createPage>;

export function createPage({ runId, activity, initialMessages, initialSessionId }: PageInit) {
  const transcript = createTranscript(initialMessages);
  const store = createPageStore(initialSessionId);
  const activeTurn: ActiveTurnRef = { current: null };
  const composer: { current: ComposerHandle | null } = { current: null };
  const follow: { latest: () => void } = { latest: () => {} };
  const connected = Promise.withResolvers<void>();
  const reservation = createReservation(runId, activity);
  const modelBarrier = createSwitchBarrier();
  let around: Surroundings | undefined;

  const transport = () => {
    if (!around) throw new Error('chat-page-not-mounted');
    return around.transport;
  };
  const tell = (text: string) => void toast(text, { id: `chat-${runId}` });

  const work = (): Work =>
    workOf({
      loading: store.get().loading,
      engine: transport().view(),
      queue: queue.view(),
      dispatching: activity.dispatching,
    });

  const actions = createChatActions({
    runId,
    activity,
    activeTurn,
    transcript,
    store,
    composer: () => composer.current,
    transport,
    connected: () => connected.promise,
    modelSettled: modelBarrier.passed,
    canStartModelRequest: () => !around?.outage,
    enqueueMessage: (text, attachments) => void queue.enqueue(queue.make(text, attachments)),
  });

  const queue = createRequestQueue({
    activity,
    conditions() {
      const occupied = isInTurn(work()) || transport().view().queueParked || around?.backendUpdating === true;
      return { outage: around?.outage === true, occupied };
    },
    send: ({ text, attachments, directModelPrompt, voiceTurn }) =>
      actions.handleSend(text, attachments, {
        skipLoadingCheck: true,
        queued: true,
        directModelPrompt,
        turn: voiceTurn,
      }),
    tell,
  });

  const submissions = createSubmissions({
    queue,
    activity,
    page() {
      const { queueParked, question } = transport().view();
      return {
        loading: store.get().loading,
        outage: around?.outage === true,
        paused: around?.backendUpdating === true,
        inTurn: isInTurn(work()),
        parked: queueParked,
        asked: question !== null,
      };
    },
    send: actions.handleSend,
    redirect: actions.handleRedirect,
    answer: actions.handleAnswer,
    onSubmit() {
      if (!store.get().loading) reservation.askEarly();
      follow.latest();
      transport().resumeQueue();
    },
    tell,
  });

  function handleSubmitOrQueue(text: string, attachments?: readonly ChatAttachment[]): Promise<void> {
    return submissions.handleSubmitOrQueue(text, attachments).finally(reservation.forget);
  }

  return {
    initialSessionId,
    transcript,
    store,
    activeTurn,
    composer,
    follow,
    queue,
    modelBarrier,
    ...actions,
    ...submissions,
    canSubmit: () => !activity.closing && !modelBarrier.get() && !around?.outage && !around?.backendUpdating,

    /** The transport shows a refusal on the turn. */
    reserveChatActivity: reservation.reserve,

    handleSubmitOrQueue,

    /** A press on one of the answers that the agent offers. */
    answerQuestion(text: string): Promise<void> {
      composer.current?.focus(); // The pressed button goes.
      return handleSubmitOrQueue(text);
    },

    removeQueued(index: number): void {
      composer.current?.focus(); // The pressed button goes.
      queue.handleRemoveQueued(index);
    },

    resumeBlockedQueue(): void {
      composer.current?.focus(); // The pressed button goes.
      transport().resumeQueue();
      queue.resumeBlockedQueue();
    },

    /** The tab was closed while its work went on: what waits is dropped, and nobody answers questions any more. */
    leaveToBackground(): void {
      queue.empty();
      void transport().skipPendingClarification();
    },

    /** Follows changes of identity until the page goes. */
    start(): () => void {
      const off = all(
        window.ostrelAPI.onRootContextInvalidated(actions.changeIdentity),
        onWindowEvent('auth:changed', actions.changeIdentity),
      );
      return () => {
        off();
        actions.stop();
        queue.stop();
      };
    },

    /** Takes the present surroundings, before anything of this render can act. */
    update(next: Surroundings): void {
      around = next;
      if (next.connected) connected.resolve();
    },
    /** The work that closing this tab would touch, as of now. */
    readCloseWork(): TabCloseWork {
      const now = work();
      return {
        running: transport().view().engineRunning,
        otherWork: now !== 'queued' && now !== 'none',
        queuedIds: queue.view().entries.map((entry) => entry.requestId),
      };
    },
  };
}
