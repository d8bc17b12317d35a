import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { extractTar } from './tar.ts';
import type { ExtractOptions } from './writer.ts';
import { extractZip } from './zip.ts';

/** Unpacks by the archive's name: a zip, or else a tar. */
export function extractArchive(archive: string, out: string, options?: ExtractOptions): Promise<void> {
  return (/\.zip$/i.test(archive) ? extractZip : extractTar)(archive, out, options);
}

/** A new folder in `parent` with the archive's content, for the caller to remove. A failure leaves nothing. */
export async function extractToTemp(archive: string, parent = tmpdir()): Promise<string> {
  const out = await mkdtemp(join(parent, 'qvobundle-x-'));
  try {
    await extractArchive(archive, out, { keepsExecutable: true });
    return out;
  } catch (error) {
    await rm(out, { recursive: true, force: true });
    throw error;
  }
}
