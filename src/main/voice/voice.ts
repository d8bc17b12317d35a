/*
 * Puts the voice features together and maps them to the channels that the page can call. Live
 * calls and the guard are built on the same access to the key and the same service address, while
 * local transcription goes its own way. Speaking a text is served separately for a local, an HTTP
 * and an SSH engine, each with its own way to find the speaker. Creating the handlers doesn't yet
 * open the call port or listen for the guard's end: registerRealtimeVoice does that.
 */
import type { voiceChannels } from '../../bridge/channels/voice.ts';
import type { Served } from '../../bridge/index.ts';
import type { AppWindow, Caller, Platform } from '../../platform/types.ts';
import { t } from '../../shared/i18n/index.ts';
import type { VoiceAccount } from '../../shared/voice/live.ts';
import type { Dashboards } from '../dashboard/index.ts';
import { getArtifactCapabilities } from '../roots/index.ts';
import { createBenchHandlers } from './bench/handlers.ts';
import { realtimeVoiceDevMode } from './bench/mode.ts';
import { createLiveCalls } from './live/calls.ts';
import { createLiveAccess } from './live/credential.ts';
import { createLiveGuard } from './live/guard.ts';
import { localSpeechReadiness, transcribeAudio } from './local/index.ts';
import { httpSpeaker, localSpeaker, sshSpeaker } from './local/speakers.ts';
import { type FindSpeaker, speakText, supportsSpeechOutput } from './local/speech-output.ts';
import { serviceAddress } from './service.ts';

interface VoiceDeps {
  platform: Platform;
  dashboards: Dashboards;
  rootUnavailable(): boolean;
  getMainWindow(): AppWindow | undefined;
  getAppLocale(): string;
}

/**
 * A function, so the distribution is looked up at each use; the guard and the page's arguments
 * share it.
 */
const isolatedLiveCandidate = () => getArtifactCapabilities().distribution === 'online';

/** All that the page can ask about voice. */
export function createVoice({ platform, dashboards, rootUnavailable, getMainWindow, getAppLocale }: VoiceDeps) {
  const { app, dialogs, requests, system } = platform;
  // Settled once, so what the page is told and what speakBy does can't differ.
  const speaks = supportsSpeechOutput(process.platform, app.packaged);
  const live = { ...createLiveAccess(getMainWindow, rootUnavailable), service: serviceAddress(app.packaged) };
  const calls = createLiveCalls({ ...live, proxyFor: system.proxyFor });
  const guard = createLiveGuard({ ...live, isolatedLiveCandidate, confirm });

  async function confirm({ window }: Caller): Promise<boolean> {
    // The locale is read for each text, so the dialog follows a language changed since the start.
    const say = <Name extends string>(name: Name) => t(`desktop.voiceGuard.${name}`, getAppLocale());
    const buttons = [say('cancel'), say('enable')];
    // The answer is an index into buttons: only 1, "enable", is consent. Both the default and the
    // cancel button are 0.
    return (
      (await dialogs.ask({
        window,
        message: say('question'),
        detail: say('detail'),
        buttons,
        default: 0,
        cancel: 0,
      })) === 1
    );
  }

  async function requestMicrophone(caller: Caller, account: VoiceAccount): Promise<boolean> {
    // Taken before the first wait and asked again after each one, since the caller's hold may have
    // ended while the key was looked up or the system's question stood open. Without a key the
    // system isn't asked for the microphone at all.
    const current = live.hold(caller);
    if (!(await live.credential(caller, account)) || !current()) return false;
    return (await system.askMicrophone()) && current();
  }

  // Where speech isn't supported this answers before a speaker is sought, so no dashboard is
  // started in vain.
  const speakBy = (speaker: FindSpeaker) => (text: string, profile?: string) =>
    speaks ? speakText(speaker, text, profile) : ({ error: 'unsupported' } as const);

  const handlers: Served<typeof voiceChannels> = {
    everywhere: {
      'local-speech-readiness': localSpeechReadiness,
      'transcribe-audio': transcribeAudio,
      'realtime-voice:status': {
        // The page learns only whether there is a key, not the key itself.
        fromPage: async (caller, account) => ((await live.credential(caller, account)) ? 'ready' : 'missing-key'),
      },
      'realtime-voice:microphone': { fromPage: requestMicrophone },
      'live-guard:begin': { fromPage: guard.begin },
      'live-guard:review': { fromPage: guard.review },
      ...createBenchHandlers(platform),
    },
    local: { 'speak-text': speakBy(localSpeaker(dashboards)) },
    http: { 'speak-text': speakBy(httpSpeaker) },
    ssh: { 'speak-text': speakBy(sshSpeaker) },
  };

  return {
    handlers,
    /** What is no request: the line of a call, and the end of a guard. */
    registerRealtimeVoice(): void {
      requests.openPort('realtime-voice:output-call', calls.open);
      requests.listen('live-guard:end', guard.end);
    },
    pageArguments: () => ({
      'quorvel-speech-output': speaks,
      'quorvel-live-amendments': isolatedLiveCandidate(),
      'quorvel-realtime-voice-dev': realtimeVoiceDevMode(app.packaged) === '1',
    }),
    finishLiveCallsOnQuit: calls.finishLiveCallsOnQuit,
  };
}
