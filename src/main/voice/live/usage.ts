/*
 * Gathers what a call's events tell of responses, tool calls and seconds, and sums it up on
 * request. Events are sorted into maps and sets that one closure shares, keyed by id so that a
 * repeat doesn't count twice. A response starts as a placeholder and is replaced once, by its
 * final figures. The summary only reads this state, so it can be taken at any time and again after
 * later events.
 */
import { fieldsOf, ifText } from '../../../shared/record.ts';
import { AMEND_TOOL, SUBMIT_TOOL } from '../../../shared/voice/tools.ts';

const COUNTS = ['input', 'output', 'cached', 'reasoning'] as const;
type Count = (typeof COUNTS)[number];
type ResponseUsage = Record<Count, number | null> & { model: string | null; status: string };
type Fields = Record<string, unknown>;

const TERMINAL: unknown[] = ['response.completed', 'response.failed', 'response.incomplete'];
/**
 * Open responses are recognised by being this very object. A copy of it would pass for one that
 * has ended.
 */
const STARTED: ResponseUsage = {
  model: null,
  status: 'started',
  input: null,
  output: null,
  cached: null,
  reasoning: null,
};

/**
 * Null means "not told" and stays distinct from a real 0; negative numbers, NaN and text all
 * become null.
 */
export const amountOf = (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : null;

/** Adds up what a call cost. A total is given only when all of it was seen; else just what was observed. */
export function createLiveCallUsage() {
  /** Each with its response, once that is known. */
  const delegations = new Map<string, string | undefined>();
  const responses = new Map<string, ResponseUsage>();
  const newTasks = new Set<string>();
  const amendments = new Set<string>();
  let liveSeconds: number | null = null;
  let closed = false;
  let finalUsageConfirmed = false;

  function link(delegationId: string | undefined, responseId: string | undefined): void {
    // An event that names no response keeps the one already known for the delegation.
    if (delegationId !== undefined) delegations.set(delegationId, responseId ?? delegations.get(delegationId));
    if (responseId !== undefined && !responses.has(responseId)) responses.set(responseId, STARTED);
  }

  function responseEvent(delegationId: string | undefined, { type, response, response_id, item }: Fields): void {
    const id = ifText(fieldsOf(response).id) ?? ifText(response_id);
    if (id !== undefined) link(delegationId, id);
    const call = fieldsOf(item);
    if (type === 'response.output_item.done' && call.type === 'function_call' && typeof call.call_id === 'string') {
      // The call's id goes into a set, so the same tool call reported twice is one task.
      if (call.name === SUBMIT_TOOL) newTasks.add(call.call_id);
      if (call.name === AMEND_TOOL) amendments.add(call.call_id);
    }
    // The link above has already entered the response as started, so one whose first sign is its
    // end is recorded too. A second end finds other figures in place and changes nothing.
    if (id !== undefined && TERMINAL.includes(type) && responses.get(id) === STARTED)
      responses.set(id, ended(String(type), fieldsOf(response)));
  }

  function event(envelope: Fields): void {
    if (envelope.type === 'session.delegation.created') {
      const { id, target, response_id } = fieldsOf(envelope.delegation);
      if (typeof id === 'string' && target === 'responses') link(id, ifText(response_id));
    } else if (envelope.type === 'response.event') {
      responseEvent(ifText(envelope.delegation_id), fieldsOf(envelope.event));
    } else {
      const seconds = amountOf(fieldsOf(envelope.usage).seconds);
      // Replaces the former value and isn't added to it; an event without seconds leaves the last
      // known ones.
      liveSeconds = seconds ?? liveSeconds;
      if (envelope.type !== 'session.closed') return;
      closed = true;
      // True only if the closing event itself brought the seconds, not if they are left from an
      // earlier one.
      finalUsageConfirmed = seconds !== null;
    }
  }

  function snapshot() {
    const all = [...responses.values()];
    const pendingResponses = all.filter((it) => it === STARTED).length;
    const unlinkedDelegations = [...delegations.values()].filter((id) => id === undefined).length;
    // A closed call without any response is not complete either, so its totals are null and not 0.
    const complete = closed && pendingResponses + unlinkedDelegations === 0 && all.length > 0;
    // A response that lacks the count adds nothing: 10 and null give 10. If all lack it, the
    // answer is null.
    const observed = (count: Count) =>
      all.some((it) => it[count] !== null) ? all.reduce((sum, it) => sum + (it[count] ?? 0), 0) : null;
    // Stricter than the above: a single response without the count makes the total null, so 10 and
    // null give null here.
    const total = (count: Count) => (complete && all.every((it) => it[count] !== null) ? observed(count) : null);
    return {
      delegations: delegations.size,
      responses: all.length,
      newTaskCalls: newTasks.size,
      amendmentCalls: amendments.size,
      callCountScope: 'observed-model-tools',
      responseUsageScope: 'observed-responses',
      pendingResponses,
      unlinkedDelegations,
      responseUsageComplete: COUNTS.every((count) => total(count) !== null),
      failedResponses: all.filter((it) => it !== STARTED && it.status !== 'response.completed').length,
      observedInputTokens: observed('input'),
      observedOutputTokens: observed('output'),
      observedCachedTokens: observed('cached'),
      observedReasoningTokens: observed('reasoning'),
      models: [...new Set(all.map(({ model }) => model))],
      inputTokens: total('input'),
      outputTokens: total('output'),
      cachedTokens: total('cached'),
      reasoningTokens: total('reasoning'),
      liveSeconds,
      finalUsageConfirmed,
    };
  }

  return { event, snapshot };
}

/**
 * Failed and incomplete responses go through here as well, and whatever tokens they report count
 * in the sums. A model name with unexpected characters, or longer than 80, is recorded as null.
 */
function ended(status: string, { model, usage }: Fields): ResponseUsage {
  const tokens = fieldsOf(usage);
  return {
    model: typeof model === 'string' && /^[\w.-]{1,80}$/.test(model) ? model : null,
    status,
    input: amountOf(tokens.input_tokens),
    output: amountOf(tokens.output_tokens),
    cached: amountOf(fieldsOf(tokens.input_tokens_details).cached_tokens),
    reasoning: amountOf(fieldsOf(tokens.output_tokens_details).reasoning_tokens),
  };
}
