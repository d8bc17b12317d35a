/*
 * Feeds the segmenter synthetic blocks of 10 samples at 1000 samples a second and compares
 * utterance lengths in seconds.
 */
import { expect, test } from 'vitest';
import { createSegmenter } from './segmenter.ts';

/** Stretches of a level and a length in seconds; answers the length of each utterance. */
function cutsOf(...stretches: [number, number][]) {
  const segment = createSegmenter(1000);
  return stretches
    .flatMap(([level, seconds]) => Array.from({ length: seconds * 100 }, () => new Float32Array(10).fill(level)))
    .flatMap((block) => segment(block) ?? [])
    .map((cut) => ('pcm' in cut ? cut.pcm.byteLength / 2000 : 'overflow'));
}

// 0.25 s of lead-in, 0.5 s each of sound, pause and sound, and 0.12 s of closing quiet make 1.87.
test('an utterance keeps a little of the quiet around it, and its own short pauses', () => {
  expect(cutsOf([0, 1], [0.1, 0.5], [0, 0.5], [0.1, 0.5], [0, 1])).toEqual([1.87]);
});

// The 0.8 s of quiet ends the overflow and leaves no lead-in, so 1 s of sound gives 1.12.
test('of a sound that goes on too long nothing is kept, and that is told once', () => {
  expect(cutsOf([0.1, 65], [0, 0.8], [0.1, 1], [0, 1])).toEqual(['overflow', 1.12]);
});
