import { realpath, stat } from 'node:fs/promises';
import { extname } from 'node:path';
import type { System } from '../../platform/types.ts';

/** Kinds that a system shows and never runs. The other list could never be complete: every interpreter adds to it. */
const SHOWN_KINDS = new Set(
  `png jpg jpeg gif webp svg bmp avif heic tif tiff ico pdf txt md log csv tsv json yaml yml toml rtf html htm epub
  doc docx xls xlsx ppt pptx odt ods odp mp3 wav ogg opus m4a flac aac mp4 mov webm mkv avi zip`.split(/\s+/),
);

/** Whether opening this file could start a program. */
export function mayRun(path: string, mode: number, platform: NodeJS.Platform): boolean {
  if (!SHOWN_KINDS.has(extname(path).slice(1).toLowerCase())) return true;
  // On Windows a colon after the drive names a stream of another file; elsewhere the mode says what runs.
  return platform === 'win32' ? path.includes(':', 2) : (mode & 0o111) !== 0;
}

/**
 * Opens a document in the user's own program; whatever could run is shown in its folder instead. Everyone who opens a
 * file goes through here. Answers an error text, or ''.
 */
export async function openWithoutRunning(system: Pick<System, 'openFile' | 'reveal'>, path: string): Promise<string> {
  try {
    const real = await realpath(path); // A link's own name says nothing.
    const found = await stat(real);
    if (found.isFile() && !mayRun(real, found.mode, process.platform)) return await system.openFile(real);
    await system.reveal(path);
    return '';
  } catch (error) {
    return (error as Error).message;
  }
}
