/*
 * Binds the speech preparation to this run's platform and distribution, and lets a recording reach
 * the recogniser only after its size and then the readiness were checked.
 */
import { assertSttAudioRequestFits } from '../../../shared/voice/local-speech.ts';
import { getArtifactCapabilities } from '../../roots/index.ts';
import { createSpeechPreparation } from './preparation.ts';
import { extensionFor, recognizeLocalAudio } from './recognition.ts';

export const { prepareLocalSpeech, cancelLocalSpeechPreparation, localSpeechReadiness } = createSpeechPreparation({
  platformKey: `${process.platform}-${process.arch}`,
  isOnline: () => getArtifactCapabilities().distribution === 'online',
});

/** Always on this machine, wherever the engine runs. */
export async function transcribeAudio(audio: Uint8Array, mimeType: string): Promise<string> {
  assertSttAudioRequestFits(audio.byteLength, mimeType);
  // The reason is a code such as "preparing" and becomes the error's message unchanged.
  const reason = await localSpeechReadiness();
  if (reason) throw new Error(reason);
  return recognizeLocalAudio(audio, extensionFor(mimeType));
}
