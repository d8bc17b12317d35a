import { lstatSync, readlinkSync, symlinkSync } from 'node:fs';
import { readWhenFree, removeWhenFree } from '../../../platform/files/index.ts';
import { discardStaged, stageFile } from '../../roots/index.ts';
import { type FileImage, fileBytes, linkTarget, sameImage, swapIn } from './publish.ts';

/** What the caller knew of the file before it staged a change. */
export interface ExpectedSource {
  bytes: FileImage;
  /** Whether the operation may still write; a getter or a root lease behind one. */
  current: () => boolean;
  /** Names the version of the source; a published change stops matching when the version moves. */
  version: () => string;
}

/**
 * A whole-file change that takes effect only if nobody wrote meanwhile. None of its operations throws;
 * `rollback` is safe in every state and never overwrites what somebody else put there.
 */
export interface StagedFileChange {
  /** True while the published change is still what the file holds. */
  matches(): boolean;
  publish(): boolean;
  rollback(): boolean;
}

interface ReplacementOptions {
  /** Asked about the bytes as they were read back from the disk. */
  verify?: (written: Uint8Array) => boolean;
  expected?: ExpectedSource;
}

/** Throws "staged-source-changed" or "staged-record-unverified"; then no staging file is left. */
export function prepareFileReplacement(
  path: string,
  bytes: Uint8Array,
  { verify = () => true, expected }: ReplacementOptions = {},
): StagedFileChange {
  if (expected && !expected.current()) throw new Error('staged-source-changed');
  const file = linkTarget(path);
  const previous = expected ? expected.bytes : fileBytes(file);
  const staged = stageFile(file, bytes);
  try {
    if (!verify(readWhenFree(staged))) throw new Error('staged-record-unverified');
  } catch (error) {
    discardStaged(staged);
    throw error;
  }

  let published = false;
  let version: string | undefined;
  const matches = () =>
    published &&
    (!expected || (version !== undefined && expected.version() === version)) &&
    sameImage(fileBytes(file), bytes);

  return {
    matches: () => holds(matches),
    publish: () =>
      holds(() => {
        if (published) return matches();
        if (expected && !expected.current()) {
          discardStaged(staged);
          return false;
        }
        published = swapIn(staged, file, previous);
        if (published) version = expected?.version();
        return matches();
      }),
    rollback: () =>
      holds(() => {
        if (!published) {
          discardStaged(staged);
          return true;
        }
        if (!matches()) return false;
        if (previous === undefined) removeWhenFree(file);
        else if (!restore(file, previous)) return false;
        published = false;
        return true;
      }),
  };
}

/** Of a link only the link goes, and a rollback brings it back as one. */
export function prepareFileRemoval(file: string): StagedFileChange {
  const link = lstatSync(file, { throwIfNoEntry: false })?.isSymbolicLink() ? readlinkSync(file) : undefined;
  const previous = fileBytes(file);
  let published = false;
  const matches = () => published && fileBytes(file) === undefined;
  return {
    matches: () => holds(matches),
    publish: () =>
      holds(() => {
        if (!sameImage(fileBytes(file), previous)) return false;
        if (previous) removeWhenFree(file);
        published = true;
        return matches();
      }),
    rollback: () =>
      holds(() => {
        if (!published) return true;
        if (!matches()) return false;
        if (previous && link) symlinkSync(link, file);
        else if (previous && !restore(file, previous)) return false;
        published = false;
        return true;
      }),
  };
}

/** Removes the file if it holds exactly these bytes; false on any other outcome. */
export function removeIfUnchanged(file: string, expected: FileImage): boolean {
  return holds(() => {
    if (!sameImage(fileBytes(file), expected)) return false;
    return removeWhenFree(file); // of two callers one has removed it
  });
}

function restore(file: string, previous: Uint8Array): boolean {
  const change = prepareFileReplacement(file, previous);
  if (change.publish()) return true;
  change.rollback();
  return false;
}

/** The handle reports every failure as false: the file is then untouched, or holds the new bytes. */
function holds(step: () => boolean): boolean {
  try {
    return step();
  } catch {
    return false;
  }
}
