/*
 * Answers the bench's channels with a key from the environment, which stays in this process: the
 * page learns only whether there is one.
 */
import type { voiceChannels } from '../../../bridge/channels/voice.ts';
import type { Handlers } from '../../../bridge/index.ts';
import type { Platform } from '../../../platform/types.ts';
import { serviceAddress } from '../service.ts';
import { exchangeVoiceOffer } from './exchange.ts';
import { realtimeVoiceDevMode } from './mode.ts';
import { speakSamples } from './samples.ts';

/** The test bench's channels; none unless this run asked for it. */
export function createBenchHandlers({ app, system }: Pick<Platform, 'app' | 'system'>): Handlers<typeof voiceChannels> {
  if (!realtimeVoiceDevMode(app.packaged)) return {};
  // Read once and kept by the handlers, since the variable is deleted next; a second call would
  // find none. A blank value counts as missing, and the channels then still answer.
  const key = process.env.QUORVEL_REALTIME_OPENAI_API_KEY?.trim();
  delete process.env.QUORVEL_REALTIME_OPENAI_API_KEY; // no engine inherits it
  return {
    'realtime-voice-dev:status': () => (key ? 'ready' : 'missing-key'),
    'realtime-voice-dev:microphone': () => Boolean(key) && system.askMicrophone(),
    'realtime-voice-dev:exchange': (offer) =>
      key ? exchangeVoiceOffer(serviceAddress(app.packaged), key, offer) : { error: 'benchNoKey' },
    'realtime-voice-dev:samples': () => speakSamples(app.userData),
  };
}
