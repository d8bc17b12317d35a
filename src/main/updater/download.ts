import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { mkdir, open, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { moveWhenFree } from '../../platform/files/index.ts';
import { cmpSemver } from '../../shared/semver.ts';
import { fetchFeed } from '../network/index.ts';
import type { MakerMirrors } from '../roots/index.ts';
import { isSignedRelease, type Release, type SignedRelease, updateTarget } from './feed.ts';

/** A slow line may take as long as it needs; a silent one may not. */
const SILENCE_MS = 60_000;

export type UpdateFailureCode = 'unreachable' | 'signature' | 'incomplete' | 'damaged' | 'disk-full' | 'unwritable';

export class UpdateFailure extends Error {
  readonly code: UpdateFailureCode;
  constructor(code: UpdateFailureCode, cause?: unknown) {
    super(code, { cause });
    this.code = code;
  }
}

/** Of the mirrors' failures, the first that says more than "unreachable". */
const mostTelling = (errors: unknown[]) =>
  errors.find((error) => error instanceof UpdateFailure) ?? new UpdateFailure('unreachable', errors.at(-1));

async function fromFirstMirror(mirrors: string[], attempt: (mirror: string) => Promise<void>): Promise<void> {
  const errors: unknown[] = [];
  for (const mirror of mirrors) {
    try {
      return await attempt(mirror);
    } catch (error) {
      errors.push(error);
    }
  }
  throw mostTelling(errors);
}

async function request(address: string, signal: AbortSignal): Promise<Response> {
  const response = await fetch(address, { cache: 'no-store', signal });
  if (response.ok) return response;
  await response.body?.cancel();
  throw new Error(`status ${response.status}`);
}

/** The latest release of all mirrors: an old feed keeps its signature, so one mirror alone could hide every update. */
export async function fetchRelease({ mirrors, updateKey }: MakerMirrors): Promise<SignedRelease> {
  const target = updateTarget();
  const answers = await Promise.allSettled(
    mirrors.map(async (mirror) => {
      const feed = await fetchFeed(`${mirror}/updates/${target}.json`);
      if (!isSignedRelease(feed, target, updateKey)) throw new UpdateFailure('signature');
      return feed;
    }),
  );
  const [latest] = answers
    .flatMap((answer) => (answer.status === 'fulfilled' ? [answer.value] : []))
    .sort((one, other) => cmpSemver(other.version, one.version));
  if (latest) return latest;
  throw mostTelling(answers.flatMap((answer) => (answer.status === 'rejected' ? [answer.reason] : [])));
}

/** Whether the file has the release's size and digest. */
export async function isWhole(file: string, { size, sha256 }: Release): Promise<boolean> {
  const hash = createHash('sha256');
  const stream = createReadStream(file);
  try {
    for await (const chunk of stream) hash.update(chunk);
  } catch {
    return false; // not downloaded yet
  }
  return stream.bytesRead === size && hash.digest('hex') === sha256;
}

function diskFailure(error: NodeJS.ErrnoException): never {
  throw new UpdateFailure(error.code === 'ENOSPC' || error.code === 'EDQUOT' ? 'disk-full' : 'unwritable', error);
}

async function makeEmpty(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true });
  for (const name of await readdir(folder)) await rm(join(folder, name), { recursive: true, force: true });
}

/** Leaves the proved package as the only file in `folder`, or nothing. What an earlier run fetched isn't fetched again. */
export async function downloadRelease(
  release: Release,
  mirrors: string[],
  folder: string,
  onPercent: (percent: number) => void,
): Promise<void> {
  const file = join(folder, release.file);
  if (await isWhole(file, release)) return;
  await makeEmpty(folder).catch(diskFailure);
  const part = `${file}.part`;
  try {
    await fromFirstMirror(mirrors, async (mirror) => {
      await save(`${mirror}/updates/${release.file}`, part, release.size, onPercent);
      if (!(await isWhole(part, release))) throw new UpdateFailure('damaged');
    });
    await moveWhenFree(part, file).catch(diskFailure);
  } finally {
    await rm(part, { force: true });
  }
}

async function save(address: string, file: string, size: number, onPercent: (percent: number) => void) {
  const output = await open(file, 'w').catch(diskFailure);
  const abort = new AbortController();
  const silence = setTimeout(() => abort.abort(), SILENCE_MS);
  let received = 0;
  const percent = () => Math.round((received / size) * 100);
  try {
    for await (const chunk of (await request(address, abort.signal)).body ?? []) {
      silence.refresh();
      const before = percent();
      received += chunk.length;
      if (received > size) throw new UpdateFailure('damaged');
      await output.appendFile(chunk).catch(diskFailure);
      if (percent() !== before) onPercent(percent());
    }
    if (received < size) throw new UpdateFailure('incomplete');
  } catch (error) {
    throw error instanceof UpdateFailure || received === 0 ? error : new UpdateFailure('incomplete', error);
  } finally {
    clearTimeout(silence);
    await output.close();
  }
}
