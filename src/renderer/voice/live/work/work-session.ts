/*
 * Carries delegations of a voice call into the chat and their results back to the voice model.
 * Service events enter through event, which admits new delegations and passes them to the handoff;
 * a complete order becomes either a new chat turn or a correction of one that runs. From then on
 * the chat drives it: receipts and observe move each request forward until its result is sent. The
 * map of open requests is the shared state, and removing an entry before answering is what keeps a
 * task from getting two results.
 */
import { fieldsOf } from '../../../../shared/record.ts';
import { type HandoffStage, LIVE_DELEGATION_LIMIT } from '../../../../shared/voice/live.ts';
import { liveOstrelTools } from '../../../../shared/voice/tools.ts';
import {
  type ChatTurn,
  type CorrectionStatus,
  type Corrector,
  createTurn,
  type VoiceReceipt,
} from '../../../conversation/index.ts';
import type { ChatView } from '../../host.ts';
import { say } from '../../words.ts';
import type { CallEvent } from '../peer/protocol.ts';
import { createLiveOstrelHandoff, type LiveDelegationOrder } from './handoff.ts';
import { turnStand } from './outcome.ts';

interface WorkDeps {
  read(): Pick<ChatView, 'rows' | 'busy'>;
  /** A returned text says why the chat didn't take it. */
  submit(text: string, turn: ChatTurn): string | undefined;
  send(event: CallEvent): void;
  onFailure(text: string): void;
  /** The last delegation that this call may make was admitted. */
  onLimit(): void;
  trace(stage: HandoffStage): void;
}

/** A task from its order to its result. */
interface LiveWorkRequest extends LiveDelegationOrder {
  turn: ChatTurn;
  /** The engine took its prompt. */
  accepted?: boolean;
  /** Its row stands in the chat. */
  anchored?: boolean;
  correct?: Corrector;
  /** The running tool that the model was last told of. */
  progress?: string;
}

/** A note for the voice model: to be said to the user, or only to be known. */
export const note = (kind: 'commentary' | 'thinking', content: string): CallEvent => ({
  type: `session.${kind}.append`,
  delegation_id: null,
  content,
});

/** Makes a call's delegations turns of the chat, and answers each with what became of it. Nothing is submitted twice. */
export function createLiveWorkSession({ read, submit, send, onFailure, onLimit, trace }: WorkDeps) {
  /** Those that haven't ended. */
  const requests = new Map<string, LiveWorkRequest>();
  // Ids stay here after their tasks have ended, so the limit counts the whole call and a repeated
  // announcement isn't admitted again.
  const admitted = new Set<unknown>();
  // The correctable tasks as last told to the service. It starts as the empty list, so no update
  // goes out before there is a first one.
  let published = '[]';
  let closed = false;

  const handoff = createLiveOstrelHandoff({
    offer: (order) =>
      order.originalDelegationId ? void correct(order, order.originalDelegationId) : submitOriginal(order),
    // No valid call is at hand to answer, so the model gets a note instead of a tool result.
    reject() {
      trace('invalid-call');
      onFailure(say('work.incomplete'));
      send(note('commentary', say('work.incomplete')));
    },
    noTool: () => trace('no-tool'),
  });

  // The output alone doesn't make the model speak; the second event asks for a response to it.
  function returnToolResult(callId: string, status: string, message: string): void {
    const item = { type: 'function_call_output', call_id: callId, output: JSON.stringify({ status, message }) };
    send({ type: 'response.item.create', item });
    send({ type: 'response.create' });
  }

  function submitOriginal(order: LiveDelegationOrder): void {
    const request: LiveWorkRequest = { ...order, turn: createTurn('user-voice-task') };
    request.turn.onVoiceReceipt = (receipt) => takeReceipt(request, receipt);
    request.turn.onVoiceExecution = (corrector) => {
      request.correct = corrector;
    };
    // The callbacks and this entry have to stand before submit runs, since a receipt given during
    // it would otherwise find no request and be dropped.
    requests.set(order.delegationId, request);
    trace('submit-requested');
    try {
      const refusal = submit(order.request, request.turn);
      // If a receipt has already failed the request, this second failure has no effect.
      if (refusal) fail(request, refusal);
    } catch {
      fail(request, say('work.submitFailed'));
    }
  }

  function takeReceipt(request: LiveWorkRequest, receipt: VoiceReceipt): void {
    // After acceptance a later receipt changes nothing, and one for a task that has ended or been
    // cleared is ignored.
    if (request.accepted || !requests.has(request.delegationId)) return;
    if (receipt === 'not-submitted') fail(request, say('work.notSubmitted'));
    else if (receipt === 'unconfirmed') fail(request, say('work.noReceipt'), receipt);
    else {
      request.accepted = true;
      trace('ostrel-accepted');
      // The row may already stand in the chat, and no further change need come to show it.
      observe();
    }
  }

  function fail({ delegationId, callId }: LiveWorkRequest, text: string, status = 'not-submitted'): void {
    // Whoever deletes the entry gives the answer; any further failure of the same task stops here.
    if (!requests.delete(delegationId)) return;
    trace(status === 'unconfirmed' ? 'receipt-unknown' : 'ostrel-rejected');
    onFailure(text);
    returnToolResult(callId, status, text);
  }

  // A task that is unknown or over can't be corrected, and one without a receipt may or may not
  // have begun. Only an accepted one is asked, provided that it has given a corrector.
  async function amend(delegationId: string, correctionId: string, text: string): Promise<CorrectionStatus> {
    const original = requests.get(delegationId);
    if (!original) return 'not-current';
    if (!original.accepted) return 'unconfirmed';
    return original.correct?.(correctionId, text) ?? 'unsupported';
  }

  async function correct({ callId, request }: LiveDelegationOrder, original: string): Promise<void> {
    const status = await amend(original, callId, request).catch(() => 'unconfirmed' as const); // it may have arrived
    // The call may have ended while the correction was under way.
    if (closed) return;
    const text = say(`work.correction.${status}`);
    if (status !== 'received') onFailure(text);
    returnToolResult(callId, status, text);
  }

  // Takes one request as far as the chat's rows allow. Until its prompt is accepted and its row is
  // found, nothing is said of it; after that it reports the running tool or hands over the result.
  function follow(request: LiveWorkRequest, { rows, busy }: ReturnType<WorkDeps['read']>): void {
    const { turn, delegationId, callId } = request;
    if (!request.anchored) {
      request.anchored = request.accepted && rows.some(({ id }) => id === turn.userId);
      if (!request.anchored) return;
      // Both notes are left out when the chat is already idle. The number goes to the model only
      // if the task can be corrected, as a correction has to name it.
      if (busy) send(note('commentary', say('work.received')));
      if (busy && request.correct) send(note('thinking', say('work.number', { id: delegationId })));
    }
    const stand = turnStand(rows, busy, turn.turnId);
    if (stand.is !== 'running') {
      // Removed before anything is sent, so that a later pass can't answer the call again.
      requests.delete(delegationId);
      trace('result-ready');
      returnToolResult(callId, stand.is, stand.is === 'completed' ? stand.text : say(`work.${stand.is}`));
    } else if (stand.tool && stand.tool.id !== request.progress) {
      // Remembered by the tool call's id, so a tool that runs through many changes of the chat is
      // mentioned once.
      request.progress = stand.tool.id;
      send(note('thinking', say('work.toolRunning', { name: stand.tool.name.slice(0, 100) })));
    }
  }

  /** After every change of the chat. */
  function observe(): void {
    if (closed) return;
    const chat = read();
    // Walks a copy, because following a request may remove it from the map.
    for (const request of [...requests.values()]) follow(request, chat);
    // Computed after the walk, so a task that has just ended is no longer offered for correction.
    const targets = [...requests.values()].filter((it) => it.anchored && it.correct).map((it) => it.delegationId);
    // Most changes of the chat leave the targets alone; without this check each would send the
    // tools again.
    if (JSON.stringify(targets) === published) return;
    published = JSON.stringify(targets);
    send({
      type: 'session.update',
      session: { delegation: { type: 'responses', responses: { tools: liveOstrelTools(targets) } } },
    });
  }

  function event(envelope: CallEvent): void {
    if (closed) return;
    if (envelope.type === 'response.event') handoff(envelope);
    const { id, target } = fieldsOf(envelope.delegation);
    if (envelope.type !== 'session.delegation.created' || target !== 'responses' || typeof id !== 'string' || !id)
      return;
    // Refused before the handoff hears of it, so the later response events of such a delegation
    // have no effect either.
    if (admitted.has(id) || admitted.size >= LIVE_DELEGATION_LIMIT) return;
    admitted.add(id);
    trace('delegation-received');
    handoff(envelope);
    // Reached only by the admission that fills the limit, since later ones return above. The
    // events of that last delegation still pass through.
    if (admitted.size === LIVE_DELEGATION_LIMIT) onLimit();
  }

  return {
    event,
    observe,
    /** Tasks that were handed over go on in the chat. */
    close(): void {
      closed = true;
      // Receipts that come later find no request, so they neither report a failure nor send a
      // result.
      requests.clear();
    },
  };
}
