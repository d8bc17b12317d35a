/**
 * Pairs each reason for refusing a file with the key of its message. The error codes are derived
 * from these keys, so a new code needs an entry here before it compiles.
 */
const TEXTS = {
  'too-many': 'chat.attachTooMany',
  'read-failed': 'chat.attachReadFailed',
  'unsupported-type': 'chat.attachUnsupported',
  'image-too-large': 'chat.attachImageTooLarge',
  'image-uncompressible': 'chat.attachImageUncompressible',
  'text-too-large': 'chat.attachTextTooLarge',
  'copy-too-large': 'reading.attachCopyTooLarge',
  'disk-full': 'reading.attachDiskFull',
  'remote-mode-folder': 'chat.attachRemoteModeFolder',
  'remote-mode-binary': 'chat.attachRemoteModeBinary',
} as const;

/** One file that was refused. */
export interface AttachmentError {
  code: keyof typeof TEXTS;
  filename: string;
  /**
   * The message of the error that was thrown, if one was; attachmentErrorText leaves it out.
   */
  detail?: string;
}

export function attachmentErrorText(
  { code, filename }: AttachmentError,
  t: (key: string, values: { name: string }) => string,
): string {
  return t(TEXTS[code], { name: filename });
}
