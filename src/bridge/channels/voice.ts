/*
 * Declares the requests for transcribing and speaking text, and those around a live voice call.
 * The guard has an order: `live-guard:begin` answers with a string or null, and
 * `live-guard:review` needs a token along with the account and the audio. The dev channels take no
 * account.
 */
import type { LiveGuardDecision, OfferReply, VoiceAccount, VoiceStatus } from '../../shared/voice/live.ts';
import type { LocalSpeechReason, SpeechAudio, SpeechFailure } from '../../shared/voice/local-speech.ts';
import { call } from '../channel.ts';

/**
 * Failures arrive in two ways: `transcribe-audio` rejects, while `speak-text` resolves with a
 * `SpeechFailure`, so its caller has to tell the two results apart before using the audio.
 */
export const voiceChannels = {
  'local-speech-readiness': call<[], LocalSpeechReason | null>(),
  /** Rejects with a `LocalSpeechReason`, "tooLarge" or "failed". */
  'transcribe-audio': call<[audio: Uint8Array, mimeType: string, profile?: string], string>(),
  'speak-text': call<[text: string, profile?: string], SpeechAudio | SpeechFailure>(),
  'realtime-voice:status': call<[account: VoiceAccount], VoiceStatus>(),
  'realtime-voice:microphone': call<[account: VoiceAccount], boolean>(),
  'live-guard:begin': call<[account: VoiceAccount], string | null>(),
  'live-guard:review': call<
    [account: VoiceAccount, token: string, pcm: ArrayBuffer, context: string],
    LiveGuardDecision
  >(),
  'realtime-voice-dev:status': call<[], VoiceStatus>(),
  'realtime-voice-dev:microphone': call<[], boolean>(),
  'realtime-voice-dev:exchange': call<[offer: string], OfferReply>(),
  /** Rejects with "benchMacOnly" or "benchNoSamples". */
  'realtime-voice-dev:samples': call<[], Uint8Array[]>(),
};
