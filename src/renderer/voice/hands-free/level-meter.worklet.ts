/** Measures on the audio thread, which runs on in a minimised window. Posts `[level, milliseconds]` sixty times a second. */

/** A level of 1 is a third of the full scale. */
const FULL_LEVEL = 42 / 128;

class LevelMeter extends AudioWorkletProcessor {
  private squares = 0;
  private count = 0;

  process([input]: Float32Array[][]): boolean {
    for (const sample of input?.[0] ?? []) {
      this.squares += sample * sample;
      this.count += 1;
    }
    if (this.count < sampleRate * 0.016) return true;
    this.port.postMessage([Math.min(1, Math.sqrt(this.squares / this.count) / FULL_LEVEL), currentTime * 1000]);
    this.squares = 0;
    this.count = 0;
    return true;
  }
}

registerProcessor('quorvel-level-meter', LevelMeter);

export {};
