import { later } from '../channel.ts';

export const voiceChannels = {
  'local-speech-readiness': later(),
  'transcribe-audio': later(),
  'speak-text': later(),
  'realtime-voice:status': later(),
  'realtime-voice:microphone': later(),
  'live-guard:begin': later(),
  'live-guard:review': later(),
  'realtime-voice-dev:status': later(),
  'realtime-voice-dev:microphone': later(),
  'realtime-voice-dev:exchange': later(),
  'realtime-voice-dev:samples': later(),
};
