import { closeContext, openMicrophone, stopTracks } from '../audio/microphone.ts';
import { type Recording, startRecording } from '../audio/recording.ts';
import { createSpeechDetector } from './detector.ts';
import levelMeter from './level-meter.worklet.ts?worker&url';

export interface SpeechMonitorCallbacks {
  onSpeech(): void;
  /** Once after each `onSpeech`, as its recording ends. */
  onUtterance(recorded: Promise<Blob | null>): void;
  isPlaying(): boolean;
  /** The microphone can't be had, or is gone. The monitor has stopped. */
  onFailure(): void;
}

/** Listens with one microphone until the returned function is called, which ends what is being said. */
export function monitorSpeechDuringPlayback({
  onSpeech,
  onUtterance,
  isPlaying,
  onFailure,
}: SpeechMonitorCallbacks): () => void {
  const detect = createSpeechDetector();
  let stopped = false;
  let microphone: MediaStream | undefined;
  let context: AudioContext | undefined;
  let recording: Recording | undefined;
  let isSpeaking = false;

  function stop(): void {
    if (isSpeaking && !stopped) endUtterance();
    stopped = true;
    recording?.discard();
    closeContext(context);
    stopTracks(microphone);
  }

  function endUtterance(): void {
    isSpeaking = false;
    onUtterance(recording?.finish() ?? Promise.resolve(null));
  }

  function fail(): void {
    if (stopped) return;
    stop();
    onFailure();
  }

  function hear(stream: MediaStream, [level, time]: [number, number]): void {
    const detection = stopped ? undefined : detect(level, time, isPlaying());
    if (detection === 'speech') {
      isSpeaking = true;
      onSpeech();
    }
    if (detection !== 'end' && detection !== 'restart') return;
    if (detection === 'end') endUtterance();
    else recording?.discard();
    recording = startRecording(stream);
  }

  async function listen(): Promise<void> {
    const stream = await openMicrophone();
    microphone = stream;
    if (stopped) return stop();
    stream.getAudioTracks()[0]?.addEventListener('ended', fail);
    recording = startRecording(stream);
    context = new AudioContext();
    await context.audioWorklet.addModule(levelMeter);
    if (stopped) return;
    const meter = new AudioWorkletNode(context, 'quorvel-level-meter', {
      channelCount: 1,
      channelCountMode: 'explicit',
    });
    meter.port.onmessage = ({ data }) => hear(stream, data);
    // It writes no sound, but only what leads to the output is computed.
    context.createMediaStreamSource(stream).connect(meter).connect(context.destination);
    await context.resume();
  }

  listen().catch(fail);
  return stop;
}
