/** Speech for trials, spoken by `espeak-ng`: what the stand-in service says, and what a test's microphone hears. */
import { execFileSync, spawnSync } from 'node:child_process';
import { LIVE_RATE } from '../../src/shared/voice/live.ts';
import { encodeWav } from '../../src/shared/voice/wav.ts';
import sentences from '../engine/scripts/speech/sentences.json' with { type: 'json' };

const LENGTHS: Record<string, number> = sentences;

export const canSpeak = spawnSync('espeak-ng', ['--version']).status === 0;

/** Without the silence around it. A sentence that the stand-in engine knows sounds just as long as it expects. */
export function spoken(text: string): Float32Array {
  const voice = /\p{Script=Han}/u.test(text) ? 'cmn-latn-pinyin' : 'en';
  const file = execFileSync('espeak-ng', ['-v', voice, '--stdout', '--stdin'], { input: text, maxBuffer: 64 << 20 });
  const all = new Int16Array(new Uint8Array(file.subarray(44)).buffer);
  const isAudible = (sample: number) => Math.abs(sample) > 1000;
  const sound = all.subarray(all.findIndex(isAudible), all.findLastIndex(isAudible));
  const length = Math.round((LENGTHS[text] ?? sound.length / file.readUInt32LE(24)) * LIVE_RATE);
  return Float32Array.from({ length }, (_, at) => (sound[Math.floor((at * sound.length) / length)] ?? 0) / 32768);
}

/** A WAV file of sentences, and of pauses in seconds. */
export function recording(...script: (string | number)[]): Uint8Array {
  const pieces = script.map((piece) =>
    typeof piece === 'string' ? spoken(piece) : new Float32Array(piece * LIVE_RATE),
  );
  return encodeWav(Float32Array.from(pieces.flatMap((piece) => Array.from(piece))), LIVE_RATE);
}
