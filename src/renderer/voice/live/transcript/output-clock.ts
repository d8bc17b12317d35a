/** Finds where in a call the sound lies that is just being played, by its shape among the frames that the service sent. */
import { LIVE_RATE, type LiveAudioFrame, type LivePlaybackMetrics } from '../../../../shared/voice/live.ts';

/**
 * Bins per millisecond, so a bin index divided by this is a time: bin 160 lies 80 ms in.
 */
const PER_MS = 2;
const MAX_MS = 2500;
const WINDOW_SECONDS = 0.08;
const SILENT_POWER = 0.000016;
const LEAST_LIKENESS = 0.88;
const SAME_PLACE_MS = 12;
/** Tenths of a millisecond; the last takes all that is slower. */
const LAST_BUCKET = 1000;

/**
 * Frames that follow each other without a gap, joined so that a sound may lie across their seam.
 * Bin i of the samples lies at start + i / PER_MS; a gap in the service's times begins a new run.
 */
interface Run {
  start: number;
  end: number;
  samples: Float32Array;
}

export interface PlayedRange {
  from: number;
  to: number;
}

/** The waveform, thinned to the mean of each half millisecond. */
function fingerprint(samples: Float32Array | Int16Array, rate: number, scale: number): Float32Array {
  // Not always whole: at 44,100 Hz a bin is 22.05 samples wide, so rounding both edges down gives
  // bins of 22 or 23 samples, and the divisor below has to be the real count. The edges stay tied
  // to the bin's number, so the rounding doesn't add up to a drift.
  const width = rate / (1000 * PER_MS);
  return Float32Array.from({ length: Math.floor(samples.length / width) }, (_, bin) => {
    const [from, to] = [Math.floor(bin * width), Math.floor((bin + 1) * width)];
    let sum = 0;
    for (let at = from; at < to; at++) sum += samples[at] ?? 0;
    return (sum / (to - from)) * scale;
  });
}

export function createLiveOutputClock() {
  let runs: Run[] = [];
  const histogram = new Uint32Array(LAST_BUCKET + 1);
  const searches = { count: 0, matched: 0, maxMs: 0 };

  function add({ start, end, pcm }: LiveAudioFrame): void {
    // Drops a repeated, late or overlapping frame, which keeps the runs in order and apart.
    if (start < (runs.at(-1)?.end ?? 0)) return;
    const samples = fingerprint(new Int16Array(Uint8Array.fromBase64(pcm).buffer), LIVE_RATE, 1 / 32768);
    runs = runs.filter((run) => run.end > end - MAX_MS);
    // The last run is taken out only when the frame adjoins it; the joined run then takes its
    // place.
    const before = runs.at(-1)?.end === start ? runs.pop()?.samples : undefined;
    const kept = before ? Float32Array.of(...before, ...samples).slice(-MAX_MS * PER_MS) : samples;
    // Counted back from the end, because the slice may have cut bins off the front.
    runs.push({ start: end - kept.length / PER_MS, end, samples: kept });
  }

  function search(played: Float32Array, rate: number): PlayedRange | undefined {
    const length = Math.floor(rate * WINDOW_SECONDS);
    if (rate < 8000 || played.length < length) return undefined;
    const window = fingerprint(played.subarray(-length), rate, 1);
    const power = window.reduce((sum, value) => sum + value * value, 0);
    // The power is a sum over the window, so the threshold grows with it: 160 bins × 0.000016 =
    // 0.00256, a root mean square of 0.004.
    if (power < window.length * SILENT_POWER) return undefined;
    const hits = runs.flatMap((run) => hitsIn(run, window, power));
    const [best] = hits.toSorted((a, b) => b.score - a.score);
    // A held vowel fits in several places; a wrong place would cut the wrong words.
    if (!best || hits.some(({ at }) => Math.abs(at - best.at) > SAME_PLACE_MS)) return undefined;
    return { from: best.at, to: best.at + window.length / PER_MS };
  }

  return {
    add,
    /** Nothing for silence, and for a sound that fits nowhere or in more than one place. */
    locate(played: Float32Array, rate: number): PlayedRange | undefined {
      const began = performance.now();
      const found = search(played, rate);
      const took = performance.now() - began;
      const bucket = Math.min(LAST_BUCKET, Math.ceil(took * 10));
      histogram[bucket] = (histogram[bucket] ?? 0) + 1;
      searches.count += 1;
      searches.matched += found ? 1 : 0;
      searches.maxMs = Math.max(searches.maxMs, took);
      return found;
    },
    metrics(): LivePlaybackMetrics {
      const { count, matched, maxMs } = searches;
      // With 20 searches the 19th fastest decides. With none this is 0, which the first bucket
      // meets at once, giving 0 ms.
      let left = Math.ceil(count * 0.95);
      const bucket = histogram.findIndex((inBucket) => {
        left -= inBucket;
        return left <= 0;
      });
      // The last bucket has no upper bound, so the slowest search stands in for it.
      return { count, p95Ms: bucket === LAST_BUCKET ? maxMs : bucket / 10, maxMs, matched, unmatched: count - matched };
    },
  };
}

function hitsIn({ start, samples }: Run, window: Float32Array, power: number): { at: number; score: number }[] {
  const hits = [];
  for (let offset = 0; offset + window.length <= samples.length; offset++) {
    let product = 0;
    let energy = 0;
    for (let index = 0; index < window.length; index++) {
      const value = samples[offset + index] ?? 0;
      product += value * (window[index] ?? 0);
      energy += value * value;
    }
    // Likeness of shape whatever the volume: 1 for the same wave, louder or softer. A silent
    // stretch gives 0 / 0, and NaN fails the comparison below.
    const score = product / Math.sqrt(power * energy);
    if (score > LEAST_LIKENESS) hits.push({ at: start + offset / PER_MS, score });
  }
  return hits;
}
