import { realpath, stat } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import type { System } from '../../platform/types.ts';

/**
 * Kinds that a system shows and never runs. The other list could never be complete: every interpreter adds to it. Of
 * source code only what needs a compiler or a server is here: a double click on the rest may start its interpreter.
 */
const SHOWN_KINDS = new Set(
  `png jpg jpeg gif webp svg bmp avif heic heif tif tiff ico raw psd ai pdf txt md markdown log csv tsv rtf html htm epub
  doc docx xls xlsx ppt pptx odt ods odp mp3 wav ogg opus m4a flac aac wma mp4 mov webm mkv avi flv wmv
  zip rar 7z tar gz bz2 xz db sqlite sqlite3 woff woff2 ttf otf eot json yaml yml toml ini conf config xml sql
  ts tsx vue svelte css scss less java go rs c h cpp hpp swift kt dart scala gradle tf hcl`.split(/\s+/),
);

/** Whether opening this file could start a program. */
export function mayRun(path: string, mode: number, platform: NodeJS.Platform): boolean {
  const isShown = SHOWN_KINDS.has(extname(path).slice(1).toLowerCase()) || basename(path) === 'Dockerfile';
  if (!isShown) return true;
  // On Windows a colon after the drive names a stream of another file; elsewhere the mode says what runs.
  return platform === 'win32' ? path.includes(':', 2) : (mode & 0o111) !== 0;
}

/** Where the document really lies; nothing when opening it could start a program. Rejects when there is none. */
async function documentAt(path: string): Promise<string | undefined> {
  const real = await realpath(path); // A link's own name says nothing.
  const found = await stat(real);
  return found.isFile() && !mayRun(real, found.mode, process.platform) ? real : undefined;
}

/** Whether `openWithoutRunning` opens this file, and doesn't only show it in its folder. */
export const opensAsDocument = (path: string): Promise<boolean> => documentAt(path).then(Boolean, () => false);

/**
 * Opens a document in the user's own program; whatever could run is shown in its folder instead. Everyone who opens a
 * file goes through here. Answers an error text, or ''.
 */
export async function openWithoutRunning(system: Pick<System, 'openFile' | 'reveal'>, path: string): Promise<string> {
  try {
    const document = await documentAt(path);
    if (document) return await system.openFile(document);
    await system.reveal(path);
    return '';
  } catch (error) {
    return (error as Error).message;
  }
}
