/*
 * Sends the page's SDP offer and the fixed session settings to the realtime service as one form,
 * and turns each outcome into an answer or an error code for the page.
 */
import type { OfferReply } from '../../../shared/voice/live.ts';
import { isOffer, post } from '../service.ts';

const SESSION = {
  type: 'realtime',
  model: 'gpt-realtime',
  instructions:
    '像打电话一样，用自然、口语化的普通话交谈，保留自然的停顿，不要念列表。听完整句话再回答。' +
    '被打断后，结合仍然成立的先前条件和新的要求继续。不要先打招呼，等用户开口。',
  audio: {
    input: {
      transcription: { model: 'gpt-4o-mini-transcribe', language: 'zh' },
      turn_detection: { type: 'semantic_vad', eagerness: 'low', create_response: true, interrupt_response: true },
    },
    output: { voice: 'marin' },
  },
};

/** Opens a plain realtime call, which hands no work to a chat. */
export async function exchangeVoiceOffer(service: string, key: string, offer: unknown): Promise<OfferReply> {
  if (!isOffer(offer)) return { error: 'benchInvalidOffer' };
  const body = new FormData();
  body.set('sdp', offer);
  body.set('session', JSON.stringify(SESSION));
  try {
    const response = await post(`${service}/realtime/calls`, { key, body, timeoutMs: 15_000 });
    // A refusal keeps its HTTP status. Awaiting the text here leaves a connection that breaks in
    // the middle of the answer to the catch below.
    return response.ok ? { answer: await response.text() } : { error: 'benchRefused', status: response.status };
  } catch {
    return { error: 'benchUnreachable' }; // the network, or the time limit
  }
}
