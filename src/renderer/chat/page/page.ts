import type { SessionModelOverride } from '../../../shared/models/session-route.ts';
import { toast } from '../../ui/index.ts';
import { all, onWindowEvent } from '../../window-events.ts';
import { type CommandHost, createCatalogSource, createCommands } from '../commands/index.ts';
import type { ComposerHandle } from '../composer/index.ts';
import { type DraftBinding, hasContent, putInFrontOfLeft } from '../drafts/index.ts';
import { assertModelHealthAvailable, ContinuousChatBusyError, relayTokenExchange } from '../failures/index.ts';
import { lastQuestion, type Outbox } from '../outbox/index.ts';
import { createSight } from '../questions/index.ts';
import { createRequestQueue, createSubmissions, sendingOf } from '../requests/index.ts';
import { createSwitchBarrier } from '../route/index.ts';
import type { ActiveTurnRef, ChatAttachment, ChatMessage, ChatTurn } from '../rows/index.ts';
import type { ChatRunActivity, StoredRows, TabCloseWork } from '../runs/index.ts';
import { createShownTranscript } from '../transcript/index.ts';
import {
  createLegacyRoad,
  createTranscript,
  type DashboardChatTransport,
  legacyAsks,
  type Stop,
} from '../transport/index.ts';
import { createChatActions } from './actions.ts';
import { createAnswers } from './answers.ts';
import { createDrawing } from './drawing.ts';
import { createEarlierRows } from './earlier-rows.ts';
import { keepStop, keepStoppedStep } from './kept-stop.ts';
import { createLooking } from './looking.ts';
import { createReceiptFinder } from './lost-receipt.ts';
import { createPictureInterjection } from './picture-interjection.ts';
import { createReservation } from './reservation.ts';
import { createPageStore } from './state.ts';
import { isBusy, isInTurn, type Work, workOf } from './work.ts';

/** What changes around a page while its work goes on. */
interface Surroundings {
  transport: DashboardChatTransport;
  /** The engine ends with Quorvel, and its answers with it. */
  engineIsOurs: boolean;
  /** Another engine is connected than the one that this chat's messages went to. */
  isAway(): boolean;
  /** The connection's settings have been read, so that messages know their way. */
  connected: boolean;
  /** The model is in outage. */
  outage: boolean;
  backendUpdating: boolean;
  profile: string;
  /** The route in use, and the conversation's own if it has one. */
  route: SessionModelOverride;
  modelOverride: SessionModelOverride | null;
  contextFolder: string | null;
  managedRelay: { readonly current: boolean };
}

interface PageInit {
  runId: string;
  outbox: Outbox;
  activity: ChatRunActivity;
  draftBinding: DraftBinding;
  initialMessages?: readonly ChatMessage[];
  initialSessionId: string | null;
  earlierMessages?: StoredRows['earlier'];
}

/** One chat tab at work: its rows, its queue, and what the user can do. Lives as long as its page. */
export type ChatPage = ReturnType<typeof createPage>;

export function createPage(init: PageInit) {
  const { runId, outbox, activity, initialMessages, initialSessionId } = init;
  const drawing = createDrawing();
  const transcript = drawing.of(createTranscript(initialMessages, drawing.nextFrame));
  const store = drawing.of(createPageStore(initialSessionId));
  const activeTurn: ActiveTurnRef = { current: null };
  const earlierRows = createEarlierRows(transcript, activeTurn, init.earlierMessages);
  const composer: { current: ComposerHandle | null } = { current: null };
  const follow: { latest: () => void } = { latest: () => {} };
  const connected = Promise.withResolvers<void>();
  const reservation = createReservation(runId, activity, () => isBusy(work(0)));
  const modelBarrier = createSwitchBarrier();
  const commandHost: { current: CommandHost | null } = { current: null };
  let around: Surroundings | undefined;

  const now = () => mounted(around);
  const transport = () => now().transport;
  /** Puts a message that didn't go out back into the field, as it was written. */
  function giveBack(prompt: string, files: readonly ChatAttachment[], turn?: ChatTurn): void {
    const { text, draft } = outbox.returned(prompt, turn);
    if (!draft || !putInFrontOfLeft(draft, [{ text, attachments: files }])) composer.current?.putBack(text, files);
  }
  const isPaused = () => activity.closing || modelBarrier.get() || now().backendUpdating;
  const turnUnderWay = () => legacy.view.get().turn ?? transport().executingTurn() ?? activeTurn.current;

  function noteStop(turn: ChatTurn): void {
    const { sessionId } = store.get();
    // Another machine's clock couldn't tell which answer it was.
    if (!now().engineIsOurs) keepStoppedStep(transcript.rows());
    else if (sessionId !== null) keepStop(turn, transcript.rows(), sessionId, now().profile);
  }
  const tell = (text: string) => void toast(text, { id: `chat-${runId}` });

  const work = (dispatching = activity.dispatching): Work =>
    workOf({
      loading: store.get().loading,
      legacyAsks: legacyAsks(legacy.view.get()),
      engine: transport().view(),
      queue: queue.view(),
      dispatching,
    });

  const legacy = createLegacyRoad({
    runId,
    activity,
    transcript,
    chat: () => ({ ...now(), sessionId: store.get().sessionId, managedRelay: now().managedRelay.current }),
    setSessionId: store.setSessionId,
    setToolProgress: store.setToolProgress,
    setUsage: store.setUsage,
    giveBack,
  });
  const sight = createSight();
  const answers = createAnswers({
    composer: () => composer.current,
    transport,
    legacy,
    isTyping: () => hasContent(init.draftBinding.read()),
  });

  const actions = createChatActions({
    runId,
    activity,
    activeTurn,
    transcript,
    store,
    composer: () => composer.current,
    giveBack,
    transport,
    legacy,
    sight,
    turnUnderWay,
    checkModelHealth: () => assertModelHealthAvailable(now().profile, now().route),
    connected: () => connected.promise,
    modelSettled: modelBarrier.passed,
    canStartModelRequest: () => !around?.outage,
    enqueueMessage: (text, attachments) => void queue.enqueue(queue.make(text, attachments)),
    carry: outbox.carry,
    keepTyped(words) {
      const { sessionId } = store.get();
      // Without the record the conversation shows the prompt.
      if (sessionId !== null) window.ostrelAPI.recordTypedWords(sessionId, words, now().profile).catch(() => {});
    },
    keepStop: noteStop,
    callBack: outbox.callBack,
  });

  /** Finds out what became of messages of which nobody knows whether the engine has them. */
  const lookForMessages = createLooking({ outbox, store, transcript, transport, now, lease: actions.lease, tell });

  const catalog = createCatalogSource(activity, transport);
  const host = () => mounted(commandHost.current);
  const commands = createCommands({
    transcript,
    turnUnderWay,
    catalog,
    host,
    transport,
    lease: actions.lease,
    giveBack,
  });

  const queue = drawing.of(
    createRequestQueue({
      activity,
      outbox,
      conditions() {
        const occupied = isInTurn(work()) || transport().view().queueParked || around?.backendUpdating === true;
        return { outage: around?.outage === true, occupied: occupied || !!relayTokenExchange(around?.profile) };
      },
      send: ({ requestId, kind, text, attachments, directModelPrompt, typed, voiceTurn: turn }) =>
        kind === 'background'
          ? commands.askAside(text)
          : actions.handleSend(text, attachments, {
              skipLoadingCheck: true,
              queued: true,
              directModelPrompt,
              typed,
              turn,
              requestId,
            }),
      tell,
    }),
  );

  const submissions = createSubmissions({
    queue,
    activity,
    page(saidAt) {
      const { queueParked } = transport().view();
      return {
        loading: store.get().loading,
        outage: around?.outage === true,
        paused: around?.backendUpdating === true,
        inTurn: isInTurn(work()),
        parked: queueParked,
        asked: answers.isAsked(saidAt),
        turn: turnUnderWay(),
        takesAsides: transport().enabled,
      };
    },
    async send(...message) {
      const exchange = relayTokenExchange(now().profile);
      if (!exchange) return actions.handleSend(...message);
      void exchange.then(() => {
        around?.transport.resumeQueue(); // the engine's restart has parked it
        queue.pump();
      });
      throw new ContinuousChatBusyError(); // it waits in the queue
    },
    redirect: actions.handleRedirect,
    learnFate: createReceiptFinder({ outbox, transport, now, showRedirect: actions.showRedirect }),
    joined({ requestId, offeredTo = null }) {
      outbox.join(requestId, offeredTo);
      if (!store.get().loading) void lookForMessages();
    },
    answer: answers.answerByTyping,
    async decide(decision, typed) {
      if (await answers.decideOnSecret(decision)) return;
      if (!(await actions.decide(decision))) composer.current?.putBack(typed);
    },
    ...commands,
    onSubmit() {
      if (!store.get().loading) drawing.waitFor(reservation.askEarly());
      follow.latest();
      transport().resumeQueue();
    },
    tell,
  });

  function handleSubmitOrQueue(text: string, attachments?: readonly ChatAttachment[]): Promise<void> {
    outbox.releaseSeen();
    return reservation.whileSubmitting(submissions.handleSubmitOrQueue(text, attachments));
  }

  outbox.noteRead(lastQuestion(initialMessages ?? []));
  outbox.whenAdopted(() => void lookForMessages());

  return {
    initialSessionId,
    beside: activity.beside,
    outbox,
    giveBack,
    lookForMessages,
    transcript,
    earlierRows,
    shown: createShownTranscript(transcript, initialSessionId, earlierRows.read),
    store,
    work: () => work(),
    /** Ends what the engine may still be at in this conversation, which an earlier page had begun. */
    async stopUnheard(): Promise<void> {
      await transport().takeUp();
      if (isInTurn(work())) actions.handleAbort();
      else if (transport().view().activityKnown) keepStoppedStep(transcript.rows());
    },
    activeTurn,
    composer,
    follow,
    queue,
    modelBarrier,
    ...actions,
    ...submissions,
    legacy,
    catalog,
    commandHost,
    isPaused,
    setInSight: drawing.setInSight,
    turnUnderWay,
    canSubmit: () => !isPaused() && !now().outage,
    /** The dashboard's transport knows nothing of a turn on the other road. */
    setIsLoading: (loading: boolean) => store.setIsLoading(loading || legacy.view.get().turn !== null),

    /** The transport shows a refusal on the turn. */
    reserveChatActivity: reservation.reserve,
    settleChatActivity: reservation.settle,

    handleSubmitOrQueue,

    /** False: it stays open. */
    async answerQuestion(requestId: string, text: string): Promise<boolean> {
      let isTaken = false;
      await queue.whileKept(queue.make(text), async () => {
        isTaken = await answers.answerOnCard(requestId, text);
      });
      return isTaken;
    },
    enterSecret: answers.enterSecret,
    refuseSecret: answers.refuseSecret,
    sight,

    handleQuickAsk(text: string, attachments: readonly ChatAttachment[]): Promise<void> {
      outbox.releaseSeen();
      follow.latest();
      return submissions.handleQuickAsk(text, attachments);
    },

    interruptWithImage: createPictureInterjection({
      ...{ activity, outbox, queue, actions, legacy, transport, now, isPaused, tell },
      isAnswering: () => store.get().loading,
      hasBegun: () => !outbox.hasUnbegun(),
      follow: () => follow.latest(),
    }),

    /** The engine is started for its commands only where the user is, not for a tab that was merely brought back. */
    requestCommandCatalog: () => void catalog.load(initialSessionId === null || activity.opened || activity.claimed),

    /** Makes the chat a blank one. */
    reset(): void {
      if (store.get().loading) actions.handleAbort();
      queue.disown();
      queue.empty();
      outbox.releaseAll();
      actions.changeIdentity();
      transport().reset();
      transcript.update(() => []);
      store.set({ sessionId: null, usage: null });
      composer.current?.clear();
      composer.current?.focus();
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

    /** What waits goes back into the field, in front of what stands there. */
    recallQueue(): void {
      for (const request of queue.view().entries.toReversed()) {
        const { text, attachments } = sendingOf(request);
        composer.current?.putBack(text, attachments);
      }
      queue.empty();
    },

    /** The tab was closed while its work went on: what waits is dropped, and nobody answers questions any more. */
    leaveToBackground(): void {
      queue.empty();
      void transport().skipPendingClarification();
      legacy.requests.refuse();
    },

    /** Follows changes of identity until the page goes. */
    start(): () => void {
      const off = all(
        window.ostrelAPI.onRootContextInvalidated(actions.changeIdentity),
        onWindowEvent('auth:changed', actions.changeIdentity),
        reservation.begin(),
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
      answers.look();
    },

    /** A stop for the running turn, for a tab that closes; nothing when other work would go on. */
    captureTabStop(): Stop | undefined {
      const hasAsides = () => transport().view().backgroundPending;
      const stop = hasAsides() ? undefined : (legacy.captureStop() ?? transport().captureStopForClose());
      return (
        stop &&
        (async () => {
          if (hasAsides()) return false;
          const turn = turnUnderWay();
          if (turn?.status === 'running') noteStop(turn);
          return stop();
        })
      );
    },

    /** The work that closing this tab would touch, as of now. */
    readCloseWork(): TabCloseWork {
      const at = work();
      const { engineRunning, backgroundPending } = transport().view();
      const isCarried = legacy.view.get().turn !== null;
      return {
        running: engineRunning || isCarried,
        endsWithQuorvel: isCarried || ((engineRunning || backgroundPending) && now().engineIsOurs),
        otherWork: at !== 'queued' && isBusy(at),
        queuedIds: queue.view().entries.map((entry) => entry.requestId),
      };
    },
  };
}

function mounted<T>(given: T | null | undefined): T {
  if (!given) throw new Error('chat-page-not-mounted');
  return given;
}
