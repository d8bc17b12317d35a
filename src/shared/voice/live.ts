/** What the page and the main process tell each other about a live call. The user's key is no part of it. */

/** The chat's model route. Its model also turns spoken requests into tasks. */
export interface VoiceAccount {
  profile: string;
  provider: string;
  baseUrl?: string;
  model: string;
}

export type LiveVoice = 'marin' | 'cedar';

export interface HistoryLine {
  role: 'user' | 'assistant';
  text: string;
}

export interface LiveSetup {
  voice: LiveVoice;
  /** The model first judges whom the speaker addresses. */
  guardNoise: boolean;
  speed: number;
  history: readonly HistoryLine[];
}

export const HISTORY_ROWS = 8;
export const HISTORY_CHARACTERS = 8000;
export const LIVE_DELEGATION_LIMIT = 30;
/** Samples a second, of the service's output and of what the guard reviews. */
export const LIVE_RATE = 24_000;

export type VoiceStatus = 'ready' | 'missing-key';

interface OfferFailure {
  error:
    | 'noAccount'
    | 'superseded'
    | 'invalidOffer'
    | 'refused'
    | 'noAudio'
    | 'otherDelegation'
    | 'unreachable'
    | 'exchangeFailed'
    | 'closed'
    | 'closedEarly'
    | 'benchNoKey'
    | 'benchInvalidOffer'
    | 'benchRefused'
    | 'benchUnreachable';
  /** Of the service's refusal. */
  status?: number;
}

export type OfferReply = { answer: string } | OfferFailure;
export type LiveOfferReply = { answer: string; sessionId: string; delegation: 'responses' } | OfferFailure;

/** A piece of what the service says, as it sent it: 48 bytes a millisecond, in Base64. */
export interface LiveAudioFrame {
  start: number;
  end: number;
  pcm: string;
}

export interface LivePlaybackMetrics {
  count: number;
  p95Ms: number;
  maxMs: number;
  matched: number;
  unmatched: number;
  unavailableReason?: 'reference-unavailable' | 'clock-unavailable' | 'monitor-unavailable';
}

export const liveHandoffStages = [
  'chat-bound',
  'config-rejected',
  'delegation-received',
  'no-tool',
  'invalid-call',
  'submit-requested',
  'ostrel-accepted',
  'ostrel-rejected',
  'receipt-unknown',
  'result-ready',
] as const;
export type HandoffStage = (typeof liveHandoffStages)[number];

export interface OutputCallRequest {
  offer: string;
  account: VoiceAccount;
  setup: LiveSetup;
}

/** From the main process to the page, on the line of a call. */
export type OutputCallMessage =
  { reply: LiveOfferReply } | { audio: LiveAudioFrame } | { referenceUnavailable: true } | { stopped: string };

export type LiveGuardDecision = 'allow' | 'background' | 'uncertain' | 'unavailable' | 'limit';
