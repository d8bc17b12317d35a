/*
 * Checks how a recording is cut, retried and joined again, with a stubbed recogniser that fails by
 * script and notes the length of each piece it accepts.
 */
import { expect, test } from 'vitest';
import { encodeWav } from '../../../shared/voice/wav.ts';
import { stubApi } from '../../api.fixture.ts';
import { transcribeVoicePayload } from './recognition.ts';

const RATE = 100;

/** Speech without a pause, but for a moment around each of these seconds. */
function speech(seconds: number, ...pauses: number[]) {
  // Silent for 0.3 s to both sides, which gives the cutting a place between words.
  const isPause = (at: number) => pauses.some((pause) => Math.abs(at / RATE - pause) < 0.3);
  const samples = Float32Array.from({ length: seconds * RATE }, (_, at) => (isPause(at) ? 0 : 0.5));
  return { bytes: encodeWav(samples, RATE), mimeType: 'audio/wav' };
}

test('a long recording is recognised in order, in pieces that cut no word, and each is tried twice', async () => {
  const heard: number[] = [];
  // One entry per attempt: the first piece succeeds, the second on its retry, the third fails
  // twice and becomes the gap, the fourth succeeds.
  const failures = [false, true, false, true, true, false];
  stubApi({
    async transcribeAudio(wav: Uint8Array) {
      if (failures.shift()) throw new Error('failed');
      // 44 bytes of header, then two bytes per sample.
      heard.push(Math.round((wav.length - 44) / 2 / RATE));
      return `part ${heard.length}.`;
    },
  });
  expect(await transcribeVoicePayload(speech(800, 200, 400, 600), 'default')).toBe('part 1. part 2. […] part 3.');
  expect(heard).toEqual([200, 200, 200]);
  failures.push(true, true);
  await expect(transcribeVoicePayload(speech(10), 'default')).rejects.toThrow('failed');
});
