/*
 * Runs one test call at a time and keeps what the panel shows of it in a store. `start` sets the
 * state, then dials: it checks the service and the microphone, prepares the scripted clips if the
 * mode has them, and opens the peer. The peer's events then feed the status, the transcript and
 * the script. Every ending goes through the call's own `stop`, and whatever arrives late is held
 * against `hangUp` or `runs` to see whether it still counts.
 */
import type { VoiceDevApi } from '../../../bridge/index.ts';
import type { HistoryLine, LiveVoice } from '../../../shared/voice/live.ts';
import { createLatest } from '../../latest.ts';
import { refusalOf } from '../../refusal.ts';
import { createStore, withChanges } from '../../store.ts';
import { openMicrophone } from '../audio/microphone.ts';
import type { CallEvent } from '../live/peer/protocol.ts';
import type { SpokenRows } from '../live/transcript/rows.ts';
import { say } from '../words.ts';
import { createSilentVoiceDemo, type SilentVoiceDemo } from './demo.ts';
import { startRealtimeDevPeer } from './realtime-peer.ts';
import { createRealtimeChatTranscript } from './transcript.ts';

/** The last two play the scripted clips: through the speakers into the microphone, or straight into the call. */
export type BenchMode = 'live' | 'microphone-test' | 'virtual';

export interface BenchSetup {
  history: readonly HistoryLine[];
  voice: LiveVoice;
}

interface BenchState {
  active: boolean;
  /** A name in the catalog's `voice.status`. */
  status: string;
  error: string;
  report: readonly string[];
  /** Address of what a scripted call was answered. */
  recording: string;
  rows: SpokenRows;
}

const AT_REST: BenchState = { active: false, status: 'idle', error: '', report: [], recording: '', rows: [] };
/**
 * An event that isn't listed leaves the status as it is.
 */
const STATUS_AFTER = new Map([
  ['input_audio_buffer.speech_started', 'listening'],
  ['input_audio_buffer.speech_stopped', 'answering'],
  ['output_audio_buffer.started', 'speaking'],
  ['output_audio_buffer.stopped', 'listening'],
  ['output_audio_buffer.cleared', 'listening'],
]);

export type Bench = ReturnType<typeof createBench>;

/** Test calls, one at a time: no chat, no tasks, and nothing is stored. */
export function createBench(bridge: VoiceDevApi) {
  const state = createStore(AT_REST);
  const change = (changes: Partial<BenchState>) => state.update((now) => withChanges(now, changes));
  // Set while a call runs. It is both the lock against a second one and the mark by which a call
  // knows itself.
  let hangUp: (() => void) | undefined;
  // Outlasts the hanging up, unlike `hangUp`: a call that has ended is still the newest until
  // another starts.
  const runs = createLatest();

  function start(mode: BenchMode, { history, voice }: BenchSetup = { history: [], voice: 'marin' }): void {
    if (hangUp) return;
    // The last recording can be played until the next call starts; then its address is given back.
    URL.revokeObjectURL(state.get().recording);
    state.set({ ...AT_REST, active: true, status: 'connecting' });
    const isNewest = runs.begin();
    const scripted = mode !== 'live';
    // Muting silences only this element. The demo listens to the stream itself.
    const speaker = Object.assign(new Audio(), { muted: scripted });
    const transcript = createRealtimeChatTranscript();
    const report = (line: string) => change({ report: [...state.get().report, line] });
    let demo: SilentVoiceDemo | undefined;
    let peer: { close(): void } | undefined;
    // A scripted call that runs out of time ends with a line in the report, a live one with an
    // error.
    const timer = setTimeout(() => (scripted ? timeIsUp() : fail(say('bench.tooLong'))), scripted ? 65_000 : 180_000);
    const isCurrent = () => hangUp === stop;

    function stop(): void {
      if (!isCurrent()) return;
      // Cleared before anything is closed, so that a `stop` or `fail` set off by the closing does
      // nothing more.
      hangUp = undefined;
      clearTimeout(timer);
      peer?.close();
      demo?.close();
      speaker.srcObject = null;
      change({ active: false, status: 'ended', rows: transcript.finish() });
    }

    function timeIsUp(): void {
      report(say('bench.report.timeIsUp'));
      stop();
    }

    function fail(error: string): void {
      // Must come before `stop`, after which the call is no longer current. `stop` leaves the
      // error standing.
      if (isCurrent()) change({ error });
      stop();
    }

    function onEvent(event: CallEvent): void {
      // History goes before voice: with earlier lines and `cedar` it is 'resuming'.
      // `onContextReady` later turns either into 'listening'.
      const first = history.length > 0 ? 'resuming' : voice === 'cedar' ? 'settingVoice' : 'listening';
      const status = event.type === 'session.created' ? first : (STATUS_AFTER.get(event.type) ?? state.get().status);
      change({ status, rows: transcript.accept(event) });
      try {
        demo?.event(event);
      } catch {
        // The script throws when a clip it should play is missing.
        fail(say('bench.clipFailed'));
      }
    }

    async function dial(): Promise<void> {
      if ((await bridge.status()) !== 'ready') return fail(say('call.benchNoKey'));
      if (isCurrent() && mode !== 'virtual' && !(await bridge.requestMicrophone()))
        return fail(say('call.noPermission'));
      // The user may hang up during any wait, so this is asked again after each one; otherwise a
      // peer would open that no `stop` closes.
      if (!isCurrent()) return;
      // The recording is only complete after the call was hung up, so `isCurrent` would refuse it.
      const onRecording = (blob: Blob) => void (isNewest() && change({ recording: URL.createObjectURL(blob) }));
      if (scripted)
        demo = createSilentVoiceDemo({
          samples: bridge.samples(),
          throughSpeakers: mode !== 'virtual',
          report,
          finish: stop,
          onRecording,
        });
      // The clips are decoded before the peer starts, since its first event already plays them. A
      // live call has none.
      const clips = await demo?.input();
      if (!isCurrent()) return;
      peer = startRealtimeDevPeer({
        history,
        voice,
        // With echo cancellation, clips played through the speakers could be taken out of the
        // microphone's sound.
        getInput: async () =>
          (mode === 'virtual' && clips) ||
          openMicrophone({ echoCancellation: !scripted, noiseSuppression: !scripted, autoGainControl: true }),
        exchange: bridge.exchange,
        onContextReady: () => void (isCurrent() && change({ status: 'listening' })),
        onEvent,
        onStream(stream) {
          speaker.srcObject = stream;
          speaker.play().then(
            () => isCurrent() && demo?.stream(stream),
            () => fail(say('call.unplayable')),
          );
        },
        onFailure: fail,
      });
    }

    // Set before dialling, whose checks would otherwise find the call not current.
    hangUp = stop;
    dial().catch((error) => {
      const code = refusalOf(error);
      fail(say(`call.${code === 'benchMacOnly' || code === 'benchNoSamples' ? code : 'failed'}`));
    });
  }

  // Looks up `hangUp` when called, so it ends whichever call is running, and does nothing at rest.
  return { state, start, stop: () => hangUp?.() };
}
