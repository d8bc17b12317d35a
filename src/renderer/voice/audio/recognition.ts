/** From a recording to its text, on this machine. */
import { assertSttAudioRequestFits } from '../../../shared/voice/local-speech.ts';
import { cutWav, encodeWav } from '../../../shared/voice/wav.ts';
import { refusalOf } from '../../refusal.ts';
import { joinTranscript } from '../hands-free/phrases.ts';
import { say } from '../words.ts';

/** What the recogniser was trained on. */
const RATE = 16_000;
/** The longest sound in WAV that one request may carry. */
const LONGEST_PIECE_S = 225;
/** Stands for what couldn't be recognised between words that were. */
const GAP = '[…]';
const REASONS = ['preparing', 'downloadFailed', 'unsupported', 'missing', 'failed', 'tooLarge'];

export interface VoicePayload {
  bytes: Uint8Array;
  mimeType: string;
}

/** Why speech can't be taken now, in the user's words; nothing when it can. */
export async function localSpeechRefusal(): Promise<string | undefined> {
  const { localSpeechReadiness, requestMicrophoneAccess } = window.ostrelAPI;
  // A question that fails counts as a no.
  const reason = await localSpeechReadiness().catch(() => 'missing' as const);
  if (reason) return say(`local.${reason}`);
  return (await requestMicrophoneAccess().catch(() => false)) ? undefined : say('local.noMicrophone');
}

/** One channel of WAV; the recording as it is when it can't be decoded. */
export async function toWavPayload(recording: Blob): Promise<VoicePayload> {
  const bytes = await recording.arrayBuffer();
  try {
    const decoded = await new OfflineAudioContext(1, 1, RATE).decodeAudioData(bytes.slice(0));
    const context = new OfflineAudioContext(1, Math.max(1, Math.round(decoded.duration * RATE)), RATE);
    const source = new AudioBufferSourceNode(context, { buffer: decoded });
    source.connect(context.destination);
    source.start();
    return { bytes: encodeWav((await context.startRendering()).getChannelData(0), RATE), mimeType: 'audio/wav' };
  } catch (error) {
    console.warn('[voice] a recording stays unconverted:', recording.type, error);
    return { bytes: new Uint8Array(bytes), mimeType: recording.type || 'audio/webm' };
  }
}

/** A long recording is recognised in pieces. Fails only when none of them can be. */
export async function transcribeVoicePayload({ bytes, mimeType }: VoicePayload, profile: string): Promise<string> {
  const outcomes: PromiseSettledResult<string>[] = [];
  for (const piece of mimeType === 'audio/wav' ? cutWav(bytes, LONGEST_PIECE_S) : [bytes])
    outcomes.push(...(await Promise.allSettled([recognise(piece, mimeType, profile)])));
  const [failure] = outcomes.filter((outcome) => outcome.status === 'rejected');
  if (failure && outcomes.every(({ status }) => status === 'rejected')) throw failure.reason;
  return joinTranscript(outcomes.map((outcome) => (outcome.status === 'fulfilled' ? outcome.value : GAP)));
}

/** Nobody says the same again as easily as it is tried again. */
async function recognise(bytes: Uint8Array, mimeType: string, profile: string): Promise<string> {
  assertSttAudioRequestFits(bytes.length, mimeType);
  const attempt = () => window.ostrelAPI.transcribeAudio(bytes, mimeType, profile);
  return attempt().catch(attempt);
}

export function recognitionFailureText(failure: unknown): string {
  const code = refusalOf(failure);
  return say(`local.${REASONS.includes(code) ? code : 'unrecognised'}`);
}
