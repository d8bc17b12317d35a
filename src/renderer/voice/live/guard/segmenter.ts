/*
 * Collects blocks and hands out an utterance once enough quiet has followed it. While waiting, it
 * keeps a short lead-in and learns the background level; the first loud block starts an utterance,
 * which ends in a cut or, when too long, in an overflow that discards sound until quiet returns.
 * Each call builds on the state the earlier ones left, so blocks must come in order.
 */
import { toPcm } from '../../../../shared/voice/wav.ts';

const FIRST_FLOOR = 0.0007;
const FLOOR_ADAPTATION = 0.008;
const LEAST_LOUD = 0.0015;
const ABOVE_FLOOR = 2.8;
/** In seconds. */
const LEAD_IN = 0.25;
const CLOSING_QUIET = 0.8;
const KEPT_QUIET = 0.12;
const LONGEST = 30;

/** An utterance, or the news that one was too long and is dropped whole. */
export type Cut = { pcm: ArrayBuffer } | { overflow: true };

/** Cuts a microphone's blocks into utterances by their energy. */
export function createSegmenter(rate: number): (block: Float32Array) => Cut | undefined {
  let blocks: Float32Array[] = [];
  let length = 0;
  let phase: 'waiting' | 'utterance' | 'overflow' = 'waiting';
  let floor = FIRST_FLOOR;
  let quiet = 0;

  function end(): Cut | undefined {
    const whole = new Float32Array(length);
    let at = 0;
    for (const block of blocks) {
      whole.set(block, at);
      at += block.length;
    }
    // Of the closing quiet 0.12 s stays. After an overflow there is nothing to hand out, as the
    // news went out when it began.
    const cut =
      phase === 'utterance'
        ? { pcm: toPcm(whole.subarray(0, length - quiet + Math.round(KEPT_QUIET * rate))).buffer }
        : undefined;
    [blocks, length, phase, floor, quiet] = [[], 0, 'waiting', FIRST_FLOOR, 0];
    return cut;
  }

  return (block) => {
    const rms = Math.sqrt(block.reduce((sum, sample) => sum + sample * sample, 0) / block.length);
    // At the first floor of 0.0007 a block must exceed 0.00196; below a floor of about 0.00054 the
    // fixed 0.0015 takes over.
    const loud = rms > Math.max(LEAST_LOUD, ABOVE_FLOOR * floor);
    if (phase !== 'overflow') {
      blocks.push(block.slice()); // the audio thread uses the block again
      length += block.length;
    }
    if (phase === 'waiting' && !loud) {
      floor += (rms - floor) * FLOOR_ADAPTATION;
      while (length > LEAD_IN * rate) length -= blocks.shift()?.length ?? length;
      return undefined;
    }
    if (phase === 'waiting') phase = 'utterance';
    quiet = loud ? 0 : quiet + block.length;
    if (length > LONGEST * rate) {
      [blocks, length, phase] = [[], 0, 'overflow'];
      return { overflow: true };
    }
    return quiet >= CLOSING_QUIET * rate ? end() : undefined;
  };
}
