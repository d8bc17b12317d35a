import { t } from '../../i18n/index.ts';
import type { ModelOutageNotSubmitted } from '../failures/index.ts';
import type { ChatAttachment, ChatTurn } from '../rows/index.ts';
import type { ChatRunActivity } from '../runs/index.ts';
import type { RedirectOutcome } from '../transport/index.ts';
import type { RequestQueue } from './queue.ts';
import type { OwnedRequest } from './request.ts';
import { planAfterRedirect } from './steering.ts';

export interface SendOptions {
  /** Send although a turn is running. */
  skipLoadingCheck?: boolean;
  /** The message waited for its turn. */
  queued?: boolean;
  directModelPrompt?: boolean;
  /** The turn to send it as. */
  turn?: ChatTurn;
}

export interface SubmissionDeps {
  queue: RequestQueue;
  activity: ChatRunActivity;
  page(): {
    /** A turn of this tab is running. */
    loading: boolean;
    outage: boolean;
    /** The engine is being updated, or the model switched. */
    paused: boolean;
    /** A turn runs, or waits for the user. */
    inTurn: boolean;
    /** The queue waits because the user stopped a turn. */
    parked: boolean;
    /** The agent asks something, and what waits can't go out before it is answered. */
    asked: boolean;
  };
  send(
    text: string,
    attachments: readonly ChatAttachment[],
    options?: SendOptions,
  ): Promise<ModelOutageNotSubmitted | undefined>;
  redirect(text: string): Promise<RedirectOutcome>;
  /** False: the agent no longer waits for an answer. */
  answer(text: string, attachments: readonly ChatAttachment[]): Promise<boolean>;
  /** The user sent something: show the newest row, and let a stopped queue run again. */
  onSubmit(): void;
  tell(text: string): void;
}

/** Where a text from the composer or a voice call goes: to the engine, into the running turn, or into the queue. */
export function createSubmissions({ queue, activity, page, send, redirect, answer, onSubmit, tell }: SubmissionDeps) {
  let steering = Promise.resolve();

  const isWaiting = () => queue.view().entries.length > 0 && !queue.view().stuck;
  const sendOwned = (request: OwnedRequest, options?: SendOptions) =>
    queue.runOwnedRequest(request, () => send(request.text, request.attachments, options));

  async function handleSubmitOrQueue(text: string, attachments: readonly ChatAttachment[] = []): Promise<void> {
    const { outage, paused, parked, asked } = page();
    if (paused || outage || activity.closing) return;
    const othersFirst = !asked && (queue.view().dispatching || (isWaiting() && !parked));
    onSubmit();
    const isCommand = text.startsWith('/');
    if (asked && !isCommand && (await answer(text, attachments))) return;
    const { loading } = page();
    // Commands are for the engine itself: steering would hand them to the model as words.
    if (isCommand) await sendOwned(queue.make(text, attachments), { skipLoadingCheck: true });
    else if (loading && attachments.length === 0) await steerInOrder(text);
    else if (loading || othersFirst) queue.enqueue(queue.make(text, attachments));
    else await sendOwned(queue.make(text, attachments));
  }

  function steerInOrder(text: string): Promise<void> {
    steering = steering.then(() => steerOrQueue(text));
    return queue.whileOffered(queue.make(text), steering);
  }

  /** Offers a text to the running turn; what the turn doesn't take is sent after it. */
  async function steerOrQueue(text: string): Promise<void> {
    if (!activity.claim()) return;
    const since = queue.generation();
    const outcome = isWaiting() ? 'unsupported' : await redirect(text);
    if (since !== queue.generation() || activity.closing) return;
    const next = planAfterRedirect(outcome);
    if (next === 'queue') queue.enqueue(queue.make(text));
    if (next !== 'hold') return;
    queue.hold({ ...queue.make(text), displayText: text + t('errors.receiptUnknownMark') });
    tell(t('errors.receiptUnknown'));
  }

  /** Takes a task from a voice call. A returned text says why it was refused. */
  function submitVoice(text: string, turn: ChatTurn): string | undefined {
    const { outage, paused, inTurn } = page();
    if (paused || outage || !activity.claim()) return '当前聊天暂时不能提交任务。';
    onSubmit();
    const request = { ...queue.make(text), requestId: turn.turnId, voiceTurn: turn, directModelPrompt: true };
    const { entries, dispatching } = queue.view();
    if (inTurn || entries.length > 0 || dispatching) {
      queue.enqueue(request);
    } else {
      sendOwned(request, { skipLoadingCheck: true, directModelPrompt: true, turn }).catch(() =>
        tell('未能确认语音任务已提交，请查看当前聊天。'),
      );
    }
    return undefined;
  }

  return { handleSubmitOrQueue, submitVoice };
}
