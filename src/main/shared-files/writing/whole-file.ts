import { closeSync, constants, fstatSync, readFileSync, readSync, statSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { openWhenFree, pause } from '../../../platform/files/index.ts';
import { EngineFileError } from './file-error.ts';

/** Between two readers a secret manager is away for a moment; one that has come may have to ask the user first. */
const PATIENCE_MS = { away: 1000, there: 60_000 };
const DESERTED_MS = 10_000;
const MOST_CHUNKS = 1000;
const LOOK_MS = 5;

/** Named pipes that nobody served, and when: a start reads the same file often, and can't be that patient each time. */
const deserted = new Map<string, number>();

/** What secret managers gave through their pipes, and when: each question may be one to the user. */
const answers = new Map<string, { bytes: Buffer; at: number }>();
const questions = new Map<string, Promise<void>>();

/**
 * The bytes of a file, which may be a named pipe that a secret manager serves. That is asked once, and then only by
 * `askPipe`. One without a writer can't be read.
 */
export function readWholeFile(file: string): Buffer {
  const known = answers.get(file);
  if (known && isPipe(file)) return known.bytes;
  const handle = open(file);
  try {
    if (!fstatSync(handle).isFIFO()) return readFileSync(handle);
    const reading = readPipe(handle, file);
    let step = reading.next();
    for (; !step.done; step = reading.next()) pause(LOOK_MS);
    answers.set(file, { bytes: step.value, at: performance.now() });
    return step.value;
  } finally {
    closeSync(handle);
  }
}

/**
 * Asks a secret manager for what it gives now, if its last answer is older. Others go on with that meanwhile, and after a
 * refusal. Nothing happens for a file that is no pipe. Never rejects.
 */
export async function askPipe(file: string, maxAgeMs = 0): Promise<void> {
  if (!isPipe(file)) return;
  const known = answers.get(file);
  const isYoung = known && performance.now() - known.at < maxAgeMs;
  if (!isYoung && !questions.has(file)) {
    const keep = (bytes = known?.bytes) => void (bytes && answers.set(file, { bytes, at: performance.now() }));
    const question = readPatiently(file)
      .then(
        (bytes) => keep(bytes.length > 0 ? bytes : (known?.bytes ?? bytes)),
        () => keep(), // Nobody there, or nobody who answers.
      )
      .finally(() => questions.delete(file));
    questions.set(file, question);
  }
  await questions.get(file);
}

async function readPatiently(file: string): Promise<Buffer> {
  const handle = open(file);
  try {
    const reading = readPipe(handle, file);
    let step = reading.next();
    for (; !step.done; step = reading.next()) await wait(LOOK_MS);
    return step.value;
  } finally {
    closeSync(handle);
  }
}

/** Whether a secret manager hands out the file's text, which then stands on no disk. */
export function isPipe(file: string): boolean {
  try {
    return statSync(file).isFIFO();
  } catch {
    return false; // Whoever reads it hears why that can't be done.
  }
}

/** An ordinary open of a pipe holds the thread until a writer comes, so that no signal is heard either. */
const open = (file: string) => openWhenFree(file, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));

/** Yields whenever it has to wait a moment. */
function* readPipe(handle: number, file: string): Generator<void, Buffer> {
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
    if (performance.now() - heardAt > 20) yield;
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
