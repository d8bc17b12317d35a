/** Posts the length of each utterance in milliseconds. It counts samples, so a busy machine neither cuts nor shortens one. */
const AUDIBLE = 0.02;
const PAUSE_MS = 700;

class Ear extends AudioWorkletProcessor {
  now = 0;

  process([[samples = []]]) {
    this.now += (samples.length / sampleRate) * 1000;
    if (samples.some((sample) => Math.abs(sample) > AUDIBLE))
      [this.first, this.last] = [this.first ?? this.now, this.now];
    if (this.first !== undefined && this.now - this.last >= PAUSE_MS) {
      this.port.postMessage(Math.round(this.last - this.first));
      this.first = undefined;
    }
    return true;
  }
}

registerProcessor('ear', Ear);
