/** Whether an entry of this name could land outside the folder that it is unpacked into, on any system. */
export function unsafeArchivePath(path: string): boolean {
  return /^([\\/]|[a-z]:)/i.test(path) || path.split(/[\\/]/).includes('..');
}

/** Windows takes these for a device or a hidden stream, or drops their end and so means another name. */
const NO_FILE_ON_WINDOWS = /^(con|prn|aux|nul|com\d|lpt\d)(\.|$)|:|[. ]$/i;

/** The names that lead to an entry; none for the archive's own top. Nothing when it must not be written. */
export function entrySegments(path: string, platform: NodeJS.Platform = process.platform): string[] | undefined {
  if (unsafeArchivePath(path) || path.includes('\0')) return undefined;
  const segments = path.split(/[\\/]/).filter((name) => name !== '' && name !== '.');
  return platform === 'win32' && segments.some((name) => NO_FILE_ON_WINDOWS.test(name)) ? undefined : segments;
}
