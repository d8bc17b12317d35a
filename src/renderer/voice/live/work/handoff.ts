/** Turns a delegation's events into one order, once its function call is complete and well formed. */
import { fieldsOf, ifText, isRecord, jsonOf } from '../../../../shared/record.ts';
import { AMEND_TOOL, SUBMIT_TOOL } from '../../../../shared/voice/tools.ts';
import type { CallEvent } from '../peer/protocol.ts';

type Fields = Record<string, unknown>;

export interface LiveDelegationOrder {
  delegationId: string;
  callId: string;
  request: string;
  /** Of a correction: the task that it corrects. */
  originalDelegationId?: string;
}

/**
 * What is known of one delegation so far. Once terminal, by completion or by rejection, it ignores
 * all further events, so it can't be both offered and rejected.
 */
interface Delegation {
  id: string;
  response?: string;
  opened?: boolean;
  terminal?: boolean;
  order?: LiveDelegationOrder;
}

interface HandoffListeners {
  offer(order: LiveDelegationOrder): void;
  reject(): void;
  noTool(): void;
}

const isText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '';

/**
 * Returns the single entry point for a call's events. A delegation must be announced first; its
 * response is then followed from creation over its finished items to its end, and just one of the
 * listeners hears of the outcome, or none if the call id was offered before.
 */
export function createLiveOstrelHandoff({ offer, reject, noTool }: HandoffListeners): (envelope: CallEvent) => void {
  const delegations = new Map<unknown, Delegation>();
  const offered = new Set<string>();

  /** False when the event makes the delegation invalid. */
  function follow(delegation: Delegation, event: Fields): boolean {
    const responseId = fieldsOf(event.response).id;
    if (event.type === 'response.created') {
      // A delegation announced without a response id takes the first one that is created;
      // otherwise the two must agree.
      if (typeof responseId !== 'string' || responseId !== (delegation.response ?? responseId)) return false;
      Object.assign(delegation, { response: responseId, opened: true });
    } else if (delegation.opened && event.type === 'response.output_item.done') {
      const item = fieldsOf(event.item);
      // An item without a response id counts as the delegation's own. Items of other responses,
      // and items that aren't function calls, are passed over without harm.
      if ((event.response_id ?? delegation.response) !== delegation.response || item.type !== 'function_call')
        return true;
      const order = orderOf(delegation.id, item);
      // The same call may be reported twice, but a second, different one makes the delegation
      // invalid. Comparing as JSON works because orderOf writes the fields in a fixed order.
      if (!order || JSON.stringify(order) !== JSON.stringify(delegation.order ?? order)) return false;
      delegation.order = order;
    } else if (delegation.opened && responseId === delegation.response) {
      if (event.type === 'response.failed' || event.type === 'response.incomplete') return false;
      if (event.type === 'response.completed') complete(delegation);
    }
    return true;
  }

  // Offering waits for the response's end, since a second call or a failure could still spoil an
  // order that looked complete.
  function complete(delegation: Delegation): void {
    const { order } = delegation;
    delegation.terminal = true;
    if (!order) noTool();
    else if (!offered.has(order.callId)) {
      // Remembered by call id, so two delegations that carry the same call start one task.
      offered.add(order.callId);
      offer(order);
    }
  }

  return (envelope) => {
    if (envelope.type === 'session.delegation.created') {
      const { id, target, response_id } = fieldsOf(envelope.delegation);
      // A repeated announcement must not reset a delegation that is under way or over.
      if (target === 'responses' && typeof id === 'string' && !delegations.has(id))
        delegations.set(id, { id, response: ifText(response_id) });
      return;
    }
    const delegation = delegations.get(envelope.delegation_id);
    if (envelope.type !== 'response.event' || !delegation || delegation.terminal) return;
    if (follow(delegation, fieldsOf(envelope.event))) return;
    delegation.terminal = true;
    reject();
  };
}

function orderOf(
  delegationId: string,
  { name, status, call_id: callId, arguments: text }: Fields,
): LiveDelegationOrder | undefined {
  const given = jsonOf(text);
  if (status !== 'completed' || !isText(callId) || !isRecord(given)) return undefined;
  const { request, original_delegation_id: originalDelegationId } = given;
  // The exact count refuses extra arguments: a request with one unknown field beside it is no
  // order.
  const count = Object.keys(given).length;
  if (!isText(request)) return undefined;
  if (name === SUBMIT_TOOL && count === 1) return { delegationId, callId, request };
  // A correction needs both texts and must name another delegation than its own.
  const corrects =
    name === AMEND_TOOL && count === 2 && isText(originalDelegationId) && originalDelegationId !== delegationId;
  return corrects ? { delegationId, callId, request, originalDelegationId } : undefined;
}
