/*
 * Checks an offer and its setup, posts them as one session request, and sorts the outcome into an
 * answer or an error code. Both inputs come in as unknown and are narrowed before sessionOf uses
 * them. The service's reply is taken apart field by field, so that a missing part ends as an error
 * code and not as an exception.
 */
import { fieldsOf } from '../../../shared/record.ts';
import { HISTORY_CHARACTERS, HISTORY_ROWS, type LiveOfferReply, type LiveSetup } from '../../../shared/voice/live.ts';
import { isOffer, isSdp, post } from '../service.ts';
import type { LiveRoute } from './credential.ts';
import { liveInstructions, ostrelRelay } from './instructions.ts';

function isLiveSetup(value: unknown): value is LiveSetup {
  const { voice, guardNoise, speed, history } = fieldsOf(value);
  if ((voice !== 'marin' && voice !== 'cedar') || typeof guardNoise !== 'boolean') return false;
  // Written as a negated range so that NaN, which fails both comparisons, is refused too. 0.85 and
  // 1.5 themselves pass.
  if (typeof speed !== 'number' || !(speed >= 0.85 && speed <= 1.5)) return false;
  if (!Array.isArray(history) || history.length > HISTORY_ROWS) return false;
  const lines = history.map(fieldsOf);
  if (!lines.every(({ role, text }) => (role === 'user' || role === 'assistant') && typeof text === 'string'))
    return false;
  // The limit is on all lines together, not on each.
  return lines.map(({ text }) => text).join('').length <= HISTORY_CHARACTERS;
}

/** Opens a live session: trades the page's offer for the service's answer. Nothing is retried. */
export async function exchangeLiveOffer(
  service: string,
  route: LiveRoute,
  { offer, setup }: { offer: unknown; setup: unknown },
  signal: AbortSignal,
): Promise<LiveOfferReply> {
  if (!isOffer(offer) || !isLiveSetup(setup)) return { error: 'invalidOffer' };
  const body = { session: sessionOf(route, setup), transport: { type: 'webrtc', sdp: offer } };
  try {
    const response = await post(`${service}/live/sessions`, { key: route.key, body, timeoutMs: 15_000, signal });
    if (!response.ok) return { error: 'refused', status: response.status };
    const { session, transport } = fieldsOf(await response.json());
    const { id, delegation } = fieldsOf(session);
    const { sdp } = fieldsOf(transport);
    if (typeof id !== 'string' || !isSdp(sdp)) return { error: 'noAudio' };
    // A reply that names no delegation is accepted; only one that names another type is refused.
    if (delegation && fieldsOf(delegation).type !== 'responses') return { error: 'otherDelegation' };
    return { answer: sdp, sessionId: id, delegation: 'responses' };
  } catch {
    return { error: 'unreachable' }; // the network, the time limit, a hang-up or a body that is no JSON
  }
}

/**
 * Earlier lines of the chat go in as messages, with the content type that fits the role:
 * input_text for the user, output_text for the assistant.
 */
const sessionOf = (route: LiveRoute, setup: LiveSetup) => ({
  model: route.liveModel,
  instructions: liveInstructions(setup),
  delegation: ostrelRelay(route.delegationModel),
  store: false,
  audio: { output: { voice: setup.voice } },
  input: setup.history.map(({ role, text }) => ({
    type: 'message',
    role,
    content: [{ type: role === 'user' ? 'input_text' : 'output_text', text }],
  })),
});
