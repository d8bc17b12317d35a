type ArchiveFault =
  'archive-unsafe-entry' | 'archive-too-large' | 'archive-too-many-files' | 'archive-damaged' | 'archive-cancelled';

/** Why an archive was refused. What fails on our own disk stays the system's error. */
export class ArchiveError extends Error {
  readonly code: ArchiveFault;
  /** The entry that is to blame, as the archive names it. */
  readonly entry: string | undefined;

  constructor(code: ArchiveFault, { entry, cause }: { entry?: string; cause?: unknown } = {}) {
    super(code, { cause });
    this.code = code;
    this.entry = entry;
  }
}

/** Whatever a reader throws, other than a failed system call, says that the archive isn't one. */
export function asArchiveFailure(error: unknown, signal?: AbortSignal): unknown {
  if (signal?.aborted) return new ArchiveError('archive-cancelled');
  const isKnown = error instanceof ArchiveError || (error instanceof Error && 'syscall' in error);
  return isKnown ? error : new ArchiveError('archive-damaged', { cause: error });
}
