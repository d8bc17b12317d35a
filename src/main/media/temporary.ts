import { chmod, lstat, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, parse } from 'node:path';
import { bareFileName, EXT_BY_MIME } from '../../shared/media.ts';
import { pruneFolder } from './prune.ts';
import { decodeDataUrl } from './read.ts';

const TEMP_MEDIA_DIR = join(tmpdir(), 'ostrel-desktop-media');
const TEMP_MEDIA_MAX_AGE_MS = 24 * 60 * 60 * 1000;
const TEMP_MEDIA_MAX_FILES = 100;

/** Embedded pictures as files, for the programs that open them. */
export function createTemporaryMedia(usual = TEMP_MEDIA_DIR) {
  let spare: string | undefined;

  async function isOurs(folder: string): Promise<boolean> {
    const found = await lstat(folder).catch(() => undefined); // Not there: not ours.
    return found?.isDirectory() === true && found.uid === (process.getuid?.() ?? found.uid);
  }

  /** All users share the temporary directory, so another one may have taken the name. */
  async function privateFolder(): Promise<string> {
    await mkdir(usual, { mode: 0o700 }).catch(() => {}); // Whose it is, is asked next.
    if (await isOurs(usual)) {
      await chmod(usual, 0o700);
      return usual;
    }
    spare ??= await mkdtemp(`${usual}-`);
    return spare;
  }

  return {
    /** The path of a new file with the picture; its type, not its name, gives the extension. */
    async materializeDataUrlToTemp(source: string, name: string): Promise<string | undefined> {
      const data = decodeDataUrl(source);
      const extension = data && EXT_BY_MIME[data.mime];
      if (!data || !extension) return undefined;
      const folder = await privateFolder();
      await pruneFolder(folder, { maxAgeMs: TEMP_MEDIA_MAX_AGE_MS, keep: TEMP_MEDIA_MAX_FILES - 1 });
      const path = join(await mkdtemp(join(folder, 'image-')), parse(bareFileName(name, 'image')).name + extension);
      // Who changes it is asked where to save that: this file doesn't last.
      await writeFile(path, data.bytes, { mode: 0o400 });
      return path;
    },

    async cleanupTempMediaFiles(): Promise<void> {
      for (const folder of [usual, spare]) {
        if (folder && (await isOurs(folder))) await rm(folder, { recursive: true, force: true });
      }
    },
  };
}
