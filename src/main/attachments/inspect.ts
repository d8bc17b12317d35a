import { lstat, stat } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import type { AttachmentPathKind } from '../../shared/chat/attachment.ts';

/** What was dropped. A link counts only when it leads to a folder. */
export async function inspectAttachmentPath(path: unknown): Promise<AttachmentPathKind> {
  if (typeof path !== 'string' || !isAbsolute(path) || path.includes('\0')) return 'unavailable';
  try {
    const found = await lstat(path);
    if (found.isFile()) return 'file';
    return (found.isSymbolicLink() ? await stat(path) : found).isDirectory() ? 'directory' : 'unavailable';
  } catch {
    return 'unavailable'; // Gone, or not ours to look at: the user reads the same for both.
  }
}
