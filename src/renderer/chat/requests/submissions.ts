import { t } from '../../i18n/index.ts';
import { type ParsedCommand, parseBackgroundCommand, parseDecision, parseSlashCommand } from '../commands/index.ts';
import type { ModelOutageNotSubmitted } from '../failures/index.ts';
import type { ChatAttachment, ChatTurn } from '../rows/index.ts';
import type { ChatRunActivity } from '../runs/index.ts';
import type { RedirectOutcome } from '../transport/index.ts';
import type { RequestQueue, Send } from './queue.ts';
import type { OwnedRequest } from './request.ts';
import { planAfterRedirect } from './steering.ts';

export interface SendOptions {
  /** Send although a turn is running. */
  skipLoadingCheck?: boolean;
  /** The message waited for its turn. */
  queued?: boolean;
  directModelPrompt?: boolean;
  /** What the user wrote, where the text is a prompt that was made of it. */
  typed?: string;
  /** The turn to send it as. */
  turn?: ChatTurn;
  /** Of the request that it is sent for. */
  requestId?: string;
}

interface SubmissionDeps {
  queue: RequestQueue;
  activity: ChatRunActivity;
  /** As of now. `saidAt` is when words were begun that come only now, as they were spoken. */
  page(saidAt?: number): {
    /** A turn of this tab is running. */
    loading: boolean;
    outage: boolean;
    /** The engine takes side questions beside its turns. */
    takesAsides: boolean;
    /** The engine is being updated, or the model switched. */
    paused: boolean;
    /** A turn runs, or waits for the user. */
    inTurn: boolean;
    /** The queue waits because the user stopped a turn. */
    parked: boolean;
    /** The agent asks something, and what waits can't go out before it is answered. */
    asked: boolean;
    /** The running turn. */
    turn: ChatTurn | null;
  };
  send(
    text: string,
    attachments: readonly ChatAttachment[],
    options?: SendOptions,
  ): Promise<ModelOutageNotSubmitted | undefined>;
  redirect(text: string): Promise<RedirectOutcome>;
  /** Finds out what became of a text that was offered to the turn, and of which no receipt came. */
  learnFate(request: OwnedRequest, turn: ChatTurn | null): Promise<RedirectOutcome>;
  /** The turn to which the request was offered has taken its text. */
  joined(request: OwnedRequest): void;
  /** False: the agent no longer waits for an answer. */
  answer(text: string, attachments: readonly ChatAttachment[]): Promise<boolean>;
  decide(decision: 'approve' | 'deny', typed: string): Promise<void>;
  /** Gives the prompt that the command stands for, if it does. */
  runCommand(command: ParsedCommand, attachments: readonly ChatAttachment[]): Promise<string | undefined>;
  askAside(question: string): ReturnType<Send>;
  /** The user sent something: show the newest row, and let a stopped queue run again. */
  onSubmit(): void;
  tell(text: string): void;
}

/** Where a text from the composer or a voice call goes: to the engine, into the running turn, or into the queue. */
export function createSubmissions(deps: SubmissionDeps) {
  const { queue, activity, page, send, redirect, onSubmit, tell } = deps;
  let steering = Promise.resolve();

  const isWaiting = () => queue.view().entries.length > 0 && !queue.view().stuck;
  const sendOwned = (request: OwnedRequest, options?: SendOptions) =>
    queue.runOwnedRequest(request, () =>
      send(request.text, request.attachments, { ...options, requestId: request.requestId }),
    );

  async function handleSubmitOrQueue(text: string, attachments: readonly ChatAttachment[] = []): Promise<void> {
    const { outage, paused, parked, asked } = page();
    const command = parseSlashCommand(text);
    const question = parseBackgroundCommand(text);
    const decision = attachments.length === 0 ? parseDecision(text) : undefined;
    if (paused || activity.closing || (outage && !command)) return;
    const othersFirst = !asked && (queue.view().dispatching || (isWaiting() && !parked));
    onSubmit();

    if (decision) await deps.decide(decision, text);
    else if (question !== undefined && question !== '') await handleQuickAsk(question, attachments);
    else if (command) await runCommand(command, attachments);
    else await answerOrSend(queue.make(text, attachments), asked, othersFirst);
  }

  async function answerOrSend(request: OwnedRequest, asked: boolean, othersFirst: boolean): Promise<void> {
    if (asked && (await isAnswer(request))) return;
    if (page().loading && request.attachments.length === 0) await steerInOrder(request);
    else if (page().loading || othersFirst) queue.enqueue(request);
    else await sendOwned(request);
  }

  /** Gives the text to whoever asks. False: nobody does any more, and it is a message. */
  async function isAnswer(request: OwnedRequest): Promise<boolean> {
    const { text, attachments } = request;
    const message = await queue.whileKept(request, async () =>
      (await deps.answer(text, attachments)) ? undefined : request,
    );
    return message === undefined;
  }

  async function runCommand(command: ParsedCommand, attachments: readonly ChatAttachment[]): Promise<void> {
    const request = queue.make(command.rawInput, attachments);
    const prompt = await queue.whileKept(request, () => deps.runCommand(command, attachments));
    if (prompt !== undefined) await sendPrepared({ ...request, text: prompt, typed: command.rawInput });
  }

  /** A side question. With files, or on the legacy road, it needs a turn of its own. */
  async function handleQuickAsk(question: string, attachments: readonly ChatAttachment[] = []): Promise<void> {
    const typed = `💭 ${question}`;
    if (attachments.length > 0 || !page().takesAsides)
      return sendPrepared({ ...queue.make(`/btw ${question}`, attachments), typed });
    return queue.runOwnedRequest({ ...queue.make(question), kind: 'background', typed }, () => deps.askAside(question));
  }

  /** A prompt that was made of what the user wrote never steers: it is sent now, or when its turn has come. */
  async function sendPrepared(prepared: OwnedRequest & { typed: string }): Promise<void> {
    const request = { ...prepared, directModelPrompt: true };
    if (page().inTurn || isWaiting() || queue.view().dispatching) queue.enqueue(request);
    else await sendOwned(request, { directModelPrompt: true, typed: request.typed });
  }

  function steerInOrder(request: OwnedRequest): Promise<void> {
    steering = steering.then(() => steerOrQueue(request));
    return queue.whileOffered(request, steering);
  }

  /** Offers a text to the running turn; what the turn doesn't take is sent after it. */
  async function steerOrQueue(given: OwnedRequest): Promise<void> {
    if (!activity.claim()) return;
    const { turn } = page();
    const request = { ...given, offeredTo: turn };
    const since = queue.generation();
    const isStale = () => since !== queue.generation() || activity.closing;
    // What this turn refused isn't overtaken by what came after it.
    const othersFirst = turn !== null && queue.view().entries.some(({ offeredTo }) => offeredTo === turn);
    const outcome = othersFirst ? 'unsupported' : await redirect(request.text);
    if (isStale()) return;
    if (outcome !== 'unknown') return settle(request, outcome);
    // The next texts needn't wait until that is known.
    const learnt = deps.learnFate(request, turn).then((fate) => isStale() || settle(request, fate));
    void queue.whileOffered(request, learnt);
  }

  function settle(request: OwnedRequest, outcome: RedirectOutcome): void {
    const next = planAfterRedirect(outcome);
    if (next === 'done') deps.joined(request);
    if (next === 'queue') queue.enqueue(request);
    if (next !== 'hold') return;
    queue.hold({ ...request, displayText: request.text + t('errors.receiptUnknownMark') });
    tell(t('errors.receiptUnknown'));
  }

  /** Takes what was said hands-free: a message, never a command. Nothing when the chat takes none now. */
  function submitSpoken(text: string, saidAt: number): Promise<void> | undefined {
    const { outage, paused } = page();
    if (paused || outage || activity.closing) return undefined;
    onSubmit();
    return sendSpoken(text, saidAt);
  }

  async function sendSpoken(text: string, saidAt: number): Promise<void> {
    const request = queue.make(text);
    if (page(saidAt).asked && (await isAnswer(request))) return;
    if (page().inTurn || isWaiting() || queue.view().dispatching) queue.enqueue(request);
    else await sendOwned(request);
  }

  /** Takes a task from a voice call. A returned text says why it was refused. */
  function submitVoice(text: string, turn: ChatTurn): string | undefined {
    const { outage, paused, inTurn } = page();
    if (paused || outage || !activity.claim()) return t('chat.voiceTask.refused');
    onSubmit();
    const request = { ...queue.make(text), requestId: turn.turnId, voiceTurn: turn, directModelPrompt: true };
    const { entries, dispatching } = queue.view();
    if (inTurn || entries.length > 0 || dispatching) {
      queue.enqueue(request);
    } else {
      sendOwned(request, { skipLoadingCheck: true, directModelPrompt: true, turn }).catch(() =>
        tell(t('chat.voiceTask.unconfirmed')),
      );
    }
    return undefined;
  }

  return { handleSubmitOrQueue, handleQuickAsk, submitSpoken, submitVoice };
}
