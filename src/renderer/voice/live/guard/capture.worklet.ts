/** Takes the microphone's utterances on the audio thread. It writes no sound: nothing passes it unjudged. */
import { createSegmenter } from './segmenter.ts';

class LiveGuardCapture extends AudioWorkletProcessor {
  private segment: ReturnType<typeof createSegmenter> | undefined;
  private generation = 0;

  constructor() {
    super();
    this.port.onmessage = ({ data: { active, generation } }) => {
      this.segment = active ? createSegmenter(sampleRate) : undefined;
      this.generation = generation;
    };
  }

  process([input]: Float32Array[][]): boolean {
    const cut = input?.[0]?.length ? this.segment?.(input[0]) : undefined;
    if (cut) this.port.postMessage({ ...cut, generation: this.generation }, 'pcm' in cut ? [cut.pcm] : []);
    return true;
  }
}

registerProcessor('quorvel-live-guard', LiveGuardCapture);
