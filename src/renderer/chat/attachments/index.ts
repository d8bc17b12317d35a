/** Files that go with a message: how they are taken in, and how they are shown. */
export { AttachmentChip, AttachmentChips } from './chip.tsx';
export { filesFromClipboard } from './clipboard.ts';
export { type AttachmentError, attachmentErrorText } from './errors.ts';
export { FileDropArea } from './file-drop-area.tsx';
export { LONGEST_TYPED_TEXT, PastedText } from './pasted-text.ts';
export { processFiles } from './process-files.ts';
