/** The files of a paste, and whether there is text beside them. To be called while the event lasts. */
export function filesFromClipboard({ clipboardData }: { clipboardData: DataTransfer | null }) {
  const items = [...(clipboardData?.items ?? [])];
  const files = items.flatMap((item) => (item.kind === 'file' && item.getAsFile()) || []);
  const hasText = items.some((item) => item.kind === 'string' && item.type === 'text/plain');
  if (files.length > 0 || !clipboardData) return { files, hasText };
  return { files: [...clipboardData.files], hasText: hasText || clipboardData.types.includes('text/plain') };
}
