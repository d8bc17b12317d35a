import { closeSync, constants, fstatSync, readFileSync, readSync } from 'node:fs';
import { openWhenFree, pause } from '../../../platform/files/index.ts';
import { EngineFileError } from './file-error.ts';

/** Between two readers a secret manager is away for a moment; one that has come may have to ask the user first. */
const PATIENCE_MS = { away: 1000, there: 60_000 };
const DESERTED_MS = 10_000;
const MOST_CHUNKS = 1000;

/** Named pipes that nobody served, and when: a start reads the same file often, and can't be that patient each time. */
const deserted = new Map<string, number>();

/** The bytes of a file, which may be a named pipe that a secret manager serves. One without a writer can't be read. */
export function readWholeFile(file: string): Buffer {
  // An ordinary open of a pipe holds the thread until a writer comes, so that no signal is heard either.
  const handle = openWhenFree(file, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
  try {
    return fstatSync(handle).isFIFO() ? readPipe(handle, file) : readFileSync(handle);
  } finally {
    closeSync(handle);
  }
}

function readPipe(handle: number, file: string): Buffer {
  const start = performance.now();
  const chunks: Buffer[] = [];
  let [hasCome, heardAt] = [false, 0];
  let patience = Date.now() - (deserted.get(file) ?? 0) < DESERTED_MS ? 0 : PATIENCE_MS.away;
  for (;;) {
    const news = readNow(handle);
    if (news === 'nobody' && hasCome) return Buffer.concat(chunks);
    if (news !== 'nobody') {
      hasCome = true;
      patience = PATIENCE_MS.there;
    }
    if (typeof news === 'object') {
      heardAt = performance.now();
      chunks.push(news);
    }
    if (performance.now() - start > patience || chunks.length > MOST_CHUNKS) {
      if (!hasCome) deserted.set(file, Date.now());
      throw new EngineFileError('file-unreadable', { file });
    }
    // After its text a writer leaves at once. One that came back while we sleep would be read twice.
    if (performance.now() - heardAt > 20) pause(5);
  }
}

/** What the pipe holds. "nobody" has it open for writing, or somebody has and is "silent". */
function readNow(handle: number): Buffer | 'nobody' | 'silent' {
  const room = Buffer.allocUnsafe(65_536);
  try {
    const length = readSync(handle, room);
    return length > 0 ? room.subarray(0, length) : 'nobody';
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EAGAIN') return 'silent';
    throw error;
  }
}
