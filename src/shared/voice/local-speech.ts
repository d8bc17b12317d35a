/** Why this machine can't recognise speech now. */
export type LocalSpeechReason = 'preparing' | 'downloadFailed' | 'unsupported' | 'missing';

export interface SpeechAudio {
  dataUrl: string;
  mimeType: string;
  provider?: string;
}

export interface SpeechFailure {
  error: 'unsupported' | 'empty' | 'noDashboard' | 'dashboard' | 'refused' | 'invalid' | 'failed';
  status?: number;
  /** The engine's own words. */
  detail?: string;
}

const STT_REQUEST_MAX_BYTES = 10_000_000;

class SttPayloadTooLargeError extends Error {
  override name = 'SttPayloadTooLargeError';
  readonly requestBytes: number;
  constructor(requestBytes: number) {
    super('tooLarge');
    this.requestBytes = requestBytes;
  }
}

/** A recording is measured as the engine would get it: in Base64, inside of a JSON record. */
export function assertSttAudioRequestFits(audioBytes: number, mimeType: string): void {
  const type = mimeType.trim() || 'audio/webm';
  const frame = new TextEncoder().encode(JSON.stringify({ data_url: `data:${type};base64,`, mime_type: type }));
  const requestBytes = frame.length + 4 * Math.ceil(audioBytes / 3);
  if (requestBytes > STT_REQUEST_MAX_BYTES) throw new SttPayloadTooLargeError(requestBytes);
}
