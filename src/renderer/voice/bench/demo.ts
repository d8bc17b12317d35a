/*
 * Plays scripted clips into a call and judges the service by the events that come back. `input`
 * must have resolved before the first event, because `session.created` plays clips 0 and 1 at
 * once. `stream` then watches the answer's sound and interrupts it with clip 2, and `event` notes
 * what becomes of both answers and calls `finish` when the second has ended. All times are on the
 * clock of the one audio context.
 */
import { closeContext, stopTracks } from '../audio/microphone.ts';
import { type Recording, startRecording } from '../audio/recording.ts';
import type { CallEvent } from '../live/peer/protocol.ts';
import { say } from '../words.ts';

const AUDIBLE = 0.016;

interface DemoDeps {
  samples: Promise<Uint8Array[]>;
  /** Else the clips are the call's input. */
  throughSpeakers: boolean;
  report(line: string): void;
  finish(): void;
  onRecording(recording: Blob): void;
}

export type SilentVoiceDemo = ReturnType<typeof createSilentVoiceDemo>;

/** Plays a request with a pause in it, interrupts the answer, and reports how the service took both. */
export function createSilentVoiceDemo({ samples, throughSpeakers, report, finish, onRecording }: DemoDeps) {
  const context = new AudioContext();
  const uplink = context.createMediaStreamDestination();
  const note = (line: string) => report(say(`bench.report.${line}`));
  let clips: AudioBuffer[] = [];
  let requestEnd = 0;
  let pauseJudged = false;
  // The answer to be interrupted. Events with another id belong to a later one.
  let firstAnswer: { id: unknown; ended?: boolean } | undefined;
  let interrupted = false;
  let recording: Recording | undefined;
  let watcher: ReturnType<typeof setInterval> | undefined;

  /** Answers when it will have ended. */
  function play(clip: number, at: number): number {
    const buffer = clips[clip];
    if (!buffer) throw new Error('missing-clip');
    const source = new AudioBufferSourceNode(context, { buffer });
    source.connect(throughSpeakers ? context.destination : uplink);
    source.start(at);
    return at + buffer.duration;
  }

  function event({ type, response_id: id }: CallEvent): void {
    const isFirst = id === firstAnswer?.id;
    if (type === 'session.created') {
      // Clip 1 starts one second after clip 0 ends. At 10 s, with clips of 2 s and 3 s, they start
      // at 10.15 and 13.15, and `requestEnd` is 16.15.
      requestEnd = play(1, play(0, context.currentTime + 0.15) + 1);
      note('sent');
    } else if (type === 'input_audio_buffer.speech_stopped' && !pauseJudged) {
      pauseJudged = true;
      // Only the first end of speech is judged. In that example, one before 15.95 means the pause
      // was taken for the end.
      note(context.currentTime < requestEnd - 0.2 ? 'endedEarly' : 'endedWhole');
    } else if (type === 'output_audio_buffer.started') {
      firstAnswer ??= { id };
      if (interrupted && !isFirst) note('answersInterruption');
    } else if (type === 'output_audio_buffer.cleared' && interrupted && isFirst) {
      note('cleared');
    } else if (type === 'output_audio_buffer.stopped' && firstAnswer && isFirst) {
      firstAnswer.ended = true;
    } else if (type === 'output_audio_buffer.stopped' && interrupted) {
      note('done');
      finish();
    }
  }

  function stream(output: MediaStream): void {
    if (watcher) return;
    recording = startRecording(output, 200);
    const analyser = new AnalyserNode(context, { fftSize: 1024 });
    const newest = new Float32Array(analyser.fftSize);
    context.createMediaStreamSource(output).connect(analyser);
    watcher = setInterval(() => {
      // Interrupts once, and only an answer that has begun and not ended.
      if (!firstAnswer || firstAnswer.ended || interrupted) return;
      analyser.getFloatTimeDomainData(newest);
      if (!newest.some((sample) => Math.abs(sample) > AUDIBLE)) return;
      interrupted = true;
      // Never over the request itself: sound at 15 s with a request until 16.15 puts the clip at
      // 16.5, not 15.45.
      play(2, Math.max(context.currentTime + 0.45, requestEnd + 0.35));
      note('interrupting');
    }, 45);
  }

  return {
    async input(): Promise<MediaStream> {
      // Decoding detaches the buffer it is given, so it gets a copy, which also holds nothing but
      // this clip's bytes.
      clips = await Promise.all((await samples).map((bytes) => context.decodeAudioData(bytes.slice().buffer)));
      return uplink.stream;
    },
    event,
    stream,
    close(): void {
      clearInterval(watcher);
      // Asked to finish before the context closes; the recording itself arrives later, after
      // `close` has returned.
      void recording?.finish().then((recorded) => recorded && onRecording(recorded));
      stopTracks(uplink.stream);
      closeContext(context);
    },
  };
}
