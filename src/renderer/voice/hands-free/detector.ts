/** Tells speech from the room's noise, and from the application's own voice, by the microphone's level alone. */

const CALIBRATION_MS = 400;
const FLOOR_SAMPLE_CAP = 200;
const FLOOR_MULTIPLIER = 3.5;
const MIN_TRIGGER_LEVEL = 0.075;
const PLAYBACK_MIN_TRIGGER_LEVEL = 0.14;
const TRIGGER_CEILING_LEVEL = 0.37;
const PLAYBACK_GRACE_MS = 500;
const PLAYBACK_GAP_FOR_GRACE_MS = 1000;
const SUSTAINED_MS = 300;
const SUSTAINED_MAJORITY = 0.8;
const PRE_ROLL_RESTART_MS = 5000;
const UTTERANCE_SILENCE_MS = 1250;
const UTTERANCE_MAX_MS = 30_000;

/** "restart": nothing was said for a while, and what was recorded of that can go. */
type Detection = 'speech' | 'end' | 'restart' | undefined;

/** One for as long as the microphone is open: the noise floor outlives each utterance. */
export function createSpeechDetector(): (level: number, now: number, playing: boolean) => Detection {
  const floorSamples: number[] = [];
  let calibrationStart: number | undefined;
  let locked = false;
  let wasPlaying = false;
  let lastPlaying = Number.NEGATIVE_INFINITY;
  let graceEnd = 0;
  let recent: { loud: boolean; time: number }[] = [];
  let segmentStart: number | undefined;
  let utterance: { start: number; quietSince?: number } | undefined;

  function noteQuiet(level: number): void {
    if (floorSamples.push(level) > FLOOR_SAMPLE_CAP) floorSamples.shift();
  }

  function triggerLevel(playing: boolean): number {
    const floor = floorSamples.toSorted((a, b) => a - b)[floorSamples.length >> 1] ?? 0;
    const trigger = Math.max(MIN_TRIGGER_LEVEL, floor * FLOOR_MULTIPLIER);
    return playing ? Math.min(Math.max(trigger, PLAYBACK_MIN_TRIGGER_LEVEL), TRIGGER_CEILING_LEVEL) : trigger;
  }

  function watch(level: number, now: number, playing: boolean): Detection {
    segmentStart ??= now;
    calibrationStart ??= now;
    if (!locked && !playing) noteQuiet(level);
    locked ||= playing || now - calibrationStart >= CALIBRATION_MS;
    const trigger = triggerLevel(playing);
    if (locked && !playing && level < trigger) noteQuiet(level);

    const loud = locked && level >= trigger && now >= graceEnd;
    recent = [...recent.filter(({ time }) => now - time <= SUSTAINED_MS), { loud, time: now }];
    const louds = recent.filter((sample) => sample.loud).length;
    const spans = now - (recent[0]?.time ?? now) >= SUSTAINED_MS * SUSTAINED_MAJORITY;
    if (loud && spans && louds >= recent.length * SUSTAINED_MAJORITY) {
      utterance = { start: now };
      return 'speech';
    }
    // Not in the gap between two syllables: the first would be lost.
    if (louds > 0 || now - segmentStart < PRE_ROLL_RESTART_MS) return undefined;
    segmentStart = now;
    return 'restart';
  }

  return (level, now, playing) => {
    // The echo canceller needs a moment for a sound that begins.
    if (playing && !wasPlaying && now - lastPlaying >= PLAYBACK_GAP_FOR_GRACE_MS) graceEnd = now + PLAYBACK_GRACE_MS;
    wasPlaying = playing;
    if (playing) lastPlaying = now;
    if (!utterance) return watch(level, now, playing);

    utterance.quietSince = level >= MIN_TRIGGER_LEVEL ? undefined : (utterance.quietSince ?? now);
    const quiet = now - (utterance.quietSince ?? now);
    if (quiet < UTTERANCE_SILENCE_MS && now - utterance.start < UTTERANCE_MAX_MS) return undefined;
    utterance = undefined;
    recent = [];
    segmentStart = now;
    return 'end';
  };
}
