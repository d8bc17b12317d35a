import type { LivePlaybackMetrics } from '../../../shared/voice/live.ts';
import { closeContext } from '../audio/microphone.ts';
import { createLiveOutputClock, type PlayedRange } from './transcript/output-clock.ts';

const SAMPLES = 4096;
const SOUNDING = 0.004;
const PROBE_LIFE_MS = 6500;
const AUDIBLE_FOR_MS = 200;

/** A look at the output, waiting until the device has really played what it saw. */
interface Probe {
  /** On the audio clock. */
  at: number;
  received: number;
  range?: PlayedRange;
}

/** Follows how much of the voice was really played. When it can't, the call goes on without knowing. */
export function createPlaybackMonitor(onPlayed: (from: number, to: number) => void) {
  const clock = createLiveOutputClock();
  const samples = new Float32Array(SAMPLES);
  let context: AudioContext | undefined;
  let analyser: AnalyserNode | undefined;
  let probes: Probe[] = [];
  let lastRead = 0;
  let lastHeard = Number.NEGATIVE_INFINITY;
  let unavailableReason: LivePlaybackMetrics['unavailableReason'];

  async function listen(stream: MediaStream): Promise<void> {
    if (context) return;
    try {
      context = new AudioContext();
      analyser = new AnalyserNode(context, { fftSize: SAMPLES });
      // Sampled, but not heard twice.
      context
        .createMediaStreamSource(stream)
        .connect(analyser)
        .connect(new GainNode(context, { gain: 0 }))
        .connect(context.destination);
      await context.resume();
      if (context.getOutputTimestamp().contextTime === undefined) unavailableReason = 'clock-unavailable';
    } catch {
      unavailableReason = 'monitor-unavailable';
    }
  }

  function probe(audio: AudioContext, now: number): void {
    if (audio.currentTime > lastRead) {
      lastRead = audio.currentTime;
      analyser?.getFloatTimeDomainData(samples);
      if (samples.some((sample) => Math.abs(sample) > SOUNDING))
        probes.push({ at: lastRead, received: now, range: clock.locate(samples, audio.sampleRate) });
    }
    const presented = audio.getOutputTimestamp().contextTime ?? -1;
    const living = probes.filter(({ received }) => now - received <= PROBE_LIFE_MS);
    probes = living.filter(({ at }) => at > presented);
    for (const { range } of living.filter(({ at }) => at <= presented)) {
      if (range) onPlayed(range.from, range.to);
      lastHeard = now;
    }
  }

  return {
    listen,
    addReference: clock.add,
    loseReference(): void {
      unavailableReason = 'reference-unavailable';
    },
    /** Whether the voice is audible at this time of the call. */
    tick(now: number): boolean {
      if (context?.state === 'running') probe(context, now);
      return now - lastHeard < AUDIBLE_FOR_MS;
    },
    close(): LivePlaybackMetrics {
      closeContext(context);
      return { ...clock.metrics(), unavailableReason };
    },
  };
}
