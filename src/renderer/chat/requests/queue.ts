import { createStore } from '../../store.ts';
import {
  busyRetryDelay,
  ContinuousChatBusyError,
  isModelOutageNotSubmitted,
  type ModelOutageNotSubmitted,
  QueuedSessionResumeNotSubmittedError,
} from '../failures/index.ts';
import type { Outbox } from '../outbox/index.ts';
import type { ChatAttachment } from '../rows/index.ts';
import type { ChatRunActivity } from '../runs/index.ts';
import { makeOwnedRequest, type OwnedRequest, sendingOf } from './request.ts';

type PauseReason = 'model-outage' | 'session-resume';

/** What a request sends itself with. The result says when an outage of the model kept it back. */
export type Send = () => Promise<ModelOutageNotSubmitted | undefined>;

/** What the queue must know of the page at the moment it looks. */
interface QueueConditions {
  /** The model is in outage. */
  outage: boolean;
  /** A turn runs, a question waits, the engine is being updated: anything that must be over first. */
  occupied: boolean;
}

interface QueueDeps {
  activity: ChatRunActivity;
  outbox: Pick<Outbox, 'keep' | 'release' | 'sent'>;
  conditions(): QueueConditions;
  /** Sends a waiting message that has come to its turn. */
  send(request: OwnedRequest): ReturnType<Send>;
  tell(text: string): void;
}

/** What the page shows of the queue; a new record after every change. */
export interface QueueView {
  readonly entries: readonly OwnedRequest[];
  /** Offered to the running turn, which hasn't said yet whether it takes them. */
  readonly offered: readonly OwnedRequest[];
  readonly pause?: PauseReason;
  /** The head won't go by itself. */
  readonly stuck: boolean;
  /** A waiting message is being sent. */
  readonly dispatching: boolean;
  /** Requests on their way out. */
  readonly owned: number;
}

/**
 * All prompts of one chat page leave through here: at once under the run's claim, or one after another as soon as the
 * engine is free. A prompt that the engine had no time for comes back to its place.
 */
export type RequestQueue = ReturnType<typeof createRequestQueue>;

export function createRequestQueue({ activity, outbox, conditions, send, tell }: QueueDeps) {
  let entries: readonly OwnedRequest[] = [];
  let offered: readonly OwnedRequest[] = [];
  let pause: PauseReason | undefined;
  let dispatching = false;
  let owned = 0;
  let count = 0;
  let generation = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const view = createStore<QueueView>({ entries, offered, stuck: false, dispatching, owned });

  const publish = () =>
    view.set({
      entries,
      offered: offered.filter((request) => !isQueued(request)),
      pause,
      stuck: isStuck(),
      dispatching,
      owned,
    });
  const isStuck = () => pause !== undefined || entries[0]?.held === true;
  const isQueued = ({ requestId }: OwnedRequest) => entries.some((entry) => entry.requestId === requestId);

  /** From now on it isn't lost, whatever ends. A voice call keeps its own words. */
  function keep(request: OwnedRequest): void {
    if (!request.voiceTurn) outbox.keep(request.requestId, sendingOf(request));
  }

  /** Sends a request under the run's claim. Nothing is sent once the tab is closing. */
  async function runOwnedRequest(request: OwnedRequest, sending: Send): Promise<void> {
    if (!activity.claim()) {
      request.voiceTurn?.onVoiceReceipt?.('not-submitted');
      return;
    }
    const begun = generation;
    keep(request);
    activity.dispatching += 1;
    owned += 1;
    publish();
    try {
      const result = await sending();
      if (isModelOutageNotSubmitted(result) && begun === generation) keepForOutage(request);
    } catch (error) {
      if (error instanceof ContinuousChatBusyError) {
        if (begun === generation) retryLater(request, error);
      } else if (error instanceof QueuedSessionResumeNotSubmittedError) {
        if (begun === generation) waitForSession(request, error);
      } else {
        throw error;
      }
    } finally {
      if (begun === generation && !isQueued(request)) request.voiceTurn?.onVoiceReceipt?.('unconfirmed');
      if (isQueued(request)) keep(request);
      else outbox.sent(request.requestId);
      activity.dispatching -= 1;
      owned -= 1;
      publish();
      pump();
    }
  }

  function keepForOutage(request: OwnedRequest) {
    if (!isQueued(request)) entries = [...entries, request].sort((one, other) => one.order - other.order);
    pause ??= 'model-outage';
  }

  function retryLater(request: OwnedRequest, error: Error) {
    const busyFailures = (request.busyFailures ?? 0) + 1;
    const delay = busyRetryDelay(busyFailures);
    const retryAt = delay === undefined ? undefined : performance.now() + delay;
    if (!isQueued(request)) entries = [{ ...request, busyFailures, retryAt, held: delay === undefined }, ...entries];
    if (delay === undefined) tell(error.message);
  }

  function waitForSession(request: OwnedRequest, error: Error) {
    if (!isQueued(request)) entries = [request, ...entries];
    pause = 'session-resume';
    tell(error.message);
  }

  /** Sends the head if nothing stands in its way. To be called after every change that could clear the way. */
  function pump(): void {
    clearTimeout(timer);
    const head = entries[0];
    if (!head || activity.closing || activity.backgroundClosed) return;
    const { outage, occupied } = conditions();
    if (outage && pause === undefined) {
      pause = 'model-outage';
      publish();
    }
    if (outage || occupied || dispatching || isStuck()) return;
    const wait = (head.retryAt ?? 0) - performance.now();
    if (wait > 0) timer = setTimeout(pump, wait);
    else void dispatch(head);
  }

  async function dispatch(head: OwnedRequest): Promise<void> {
    const begun = generation;
    entries = entries.slice(1);
    dispatching = true;
    publish();
    try {
      await runOwnedRequest(head, () => send(head));
    } catch (error) {
      console.warn('[chat] a waiting message could not be sent', error);
      if (begun === generation && !isQueued(head)) {
        entries = [{ ...head, held: true }, ...entries];
        keep(head);
      }
    } finally {
      dispatching = false;
      publish();
      pump();
    }
  }

  return {
    view: view.get,
    subscribe: view.subscribe,
    /** A new request, the latest in order. */
    make(text: string, attachments?: readonly ChatAttachment[]): OwnedRequest {
      count += 1;
      return makeOwnedRequest(count, text, attachments);
    },
    runOwnedRequest,
    pump,
    /** Puts a request at the end. False: the tab is closing, and the request was dropped. */
    enqueue(request: OwnedRequest): boolean {
      if (!activity.claim()) return false;
      keep(request);
      // One whose fate was long unknown comes before those that were written after it.
      const later = entries.findIndex(({ order, held }) => !held && order > request.order);
      entries = entries.toSpliced(later === -1 ? entries.length : later, 0, request);
      publish();
      pump();
      return true;
    },
    /** Keeps what the user wrote while it is found out what it stands for. What that gives is sent under the same id. */
    async whileKept<T>(request: OwnedRequest, work: () => Promise<T | undefined>): Promise<T | undefined> {
      keep(request);
      const done = work();
      void activity.holdPage(done);
      const result = await done;
      if (result === undefined) outbox.sent(request.requestId);
      return result;
    },
    /** Shows a request as waiting until `offer` has settled its fate. */
    async whileOffered(request: OwnedRequest, offer: Promise<unknown>): Promise<void> {
      keep(request);
      offered = [...offered.filter(({ requestId }) => requestId !== request.requestId), request];
      publish();
      await offer.finally(() => {
        offered = offered.filter((it) => it !== request);
        publish();
      });
    },
    /** Keeps a text whose fate is unknown until the user decides. */
    hold(request: OwnedRequest): void {
      keep(request);
      entries = [...entries, { ...request, held: true }];
      publish();
    },
    handleRemoveQueued(index: number): void {
      const removed = entries[index];
      removed?.voiceTurn?.onVoiceReceipt?.('not-submitted');
      if (removed) outbox.release(removed.requestId);
      entries = entries.toSpliced(index, 1);
      if (entries.length === 0 && pause === 'session-resume') pause = undefined;
      publish();
      pump();
    },
    /** The user wants a stuck queue to go on. */
    resumeBlockedQueue(): void {
      const [head, ...rest] = entries;
      if (head) entries = [{ ...head, held: false, retryAt: undefined, busyFailures: 0 }, ...rest];
      pause = undefined;
      publish();
      pump();
    },
    /** Drops what waits; voice calls hear that their tasks were not sent. */
    empty(): void {
      for (const { requestId, voiceTurn } of entries) {
        voiceTurn?.onVoiceReceipt?.('not-submitted');
        outbox.release(requestId);
      }
      entries = [];
      if (pause === 'session-resume') pause = undefined;
      publish();
    },
    /** Results of requests that are under way no longer touch the queue: the chat was cleared. */
    disown(): void {
      generation += 1;
    },
    /** Changes with every `disown`. */
    generation: (): number => generation,
    stop(): void {
      generation += 1;
      clearTimeout(timer);
    },
  };
}
