/** WAV files of one channel with 16-bit samples, behind the canonical header. */

const HEADER_BYTES = 44;

export function wavOfPcm(pcm: Uint8Array, rate: number): Uint8Array<ArrayBuffer> {
  const file = new Uint8Array(HEADER_BYTES + pcm.length);
  const view = new DataView(file.buffer);
  file.set(new TextEncoder().encode('RIFF....WAVEfmt '));
  view.setUint32(16, 16, true);
  view.setUint16(20, 1, true); // uncompressed
  view.setUint16(22, 1, true); // channels
  view.setUint32(24, rate, true);
  view.setUint32(28, rate * 2, true);
  view.setUint16(32, 2, true);
  view.setUint16(34, 16, true);
  file.set(new TextEncoder().encode('data'), 36);
  file.set(pcm, HEADER_BYTES);
  return withLengths(file);
}

/** Samples between -1 and 1; what lies beyond is clipped. */
export const toPcm = (samples: Float32Array): Int16Array<ArrayBuffer> =>
  new Int16Array(samples.map((sample) => Math.round(Math.max(-1, Math.min(1, sample)) * 32767)));

export const encodeWav = (samples: Float32Array, rate: number) => wavOfPcm(new Uint8Array(toPcm(samples).buffer), rate);

/** One file of several that share a format. */
export function concatWav(files: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const [first, ...others] = files.filter((file) => file.length >= HEADER_BYTES);
  if (!first || others.length === 0) return new Uint8Array(first ?? []);
  const pieces = [first, ...others.map((file) => file.subarray(HEADER_BYTES))];
  const joined = new Uint8Array(pieces.reduce((sum, piece) => sum + piece.length, 0));
  let at = 0;
  for (const piece of pieces) {
    joined.set(piece, at);
    at += piece.length;
  }
  return withLengths(joined);
}

/** The same sound in files of at most so many seconds, cut where it is quietest, so that no word is cut. */
export function cutWav(file: Uint8Array, seconds: number): Uint8Array[] {
  const rate = new DataView(file.buffer, file.byteOffset).getUint32(24, true);
  const [longest, moment] = [seconds * rate, rate / 5];
  const samples = new Int16Array(file.slice(HEADER_BYTES).buffer);
  const loudness = (at: number) => samples.subarray(at, at + moment).reduce((sum, sample) => sum + Math.abs(sample), 0);
  const files: Uint8Array[] = [];
  let start = 0;
  while (samples.length - start > longest) {
    let quietest = { at: 0, loudness: Infinity };
    for (let at = start + longest / 2; at + moment <= start + longest; at += moment) {
      const here = { at, loudness: loudness(at) };
      if (here.loudness < quietest.loudness) quietest = here;
    }
    const end = quietest.at + moment / 2;
    files.push(wavOfPcm(new Uint8Array(samples.slice(start, end).buffer), rate));
    start = end;
  }
  return [...files, start === 0 ? file : wavOfPcm(new Uint8Array(samples.slice(start).buffer), rate)];
}

function withLengths(file: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer> {
  const view = new DataView(file.buffer);
  view.setUint32(4, file.length - 8, true);
  view.setUint32(40, file.length - HEADER_BYTES, true);
  return file;
}
