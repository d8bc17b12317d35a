import type {
  HandoffStage,
  LiveAudioFrame,
  LiveGuardDecision,
  LiveOfferReply,
  LivePlaybackMetrics,
  LiveSetup,
  OfferReply,
  VoiceAccount,
  VoiceStatus,
} from '../shared/voice/live.ts';

/** `window.quorvelRealtimeVoice`: live calls. */
export interface VoiceApi {
  status(account: VoiceAccount): Promise<VoiceStatus>;
  requestMicrophone(account: VoiceAccount): Promise<boolean>;
  /** `onReply` is called exactly once, whatever happens. Answers the operation that ends the call. */
  openOutputCall(
    offer: string,
    account: VoiceAccount,
    setup: LiveSetup,
    onReply: (reply: LiveOfferReply) => void,
    onAudio: (audio: LiveAudioFrame) => void,
    onUnavailable?: () => void,
    onStopped?: (reason: string) => void,
    onDiagnostics?: (report: (stage: HandoffStage) => void) => void,
  ): (metrics?: LivePlaybackMetrics) => void;
  /** Only where the window was started with it. */
  audioGuard?: {
    /** Asks the user; nothing when they decline. */
    begin(account: VoiceAccount): Promise<string | null>;
    review(account: VoiceAccount, token: string, pcm: ArrayBuffer, context: string): Promise<LiveGuardDecision>;
    end(token: string): void;
  };
}

/** `window.quorvelRealtimeVoiceDev`: the test bench of unpackaged runs. */
export interface VoiceDevApi {
  status(): Promise<VoiceStatus>;
  requestMicrophone(): Promise<boolean>;
  exchange(offer: string): Promise<OfferReply>;
  samples(): Promise<Uint8Array[]>;
}
