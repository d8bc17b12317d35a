import type { ChatAttachment } from '../../../shared/chat/attachment.ts';
import type { AttachmentError } from '../attachments/index.ts';

/** What others may do with a tab's composer. */
export interface ComposerHandle {
  focus(): void;
  /** Empties the draft. */
  clear(): void;
  /** Puts back what didn't go out, in front of whatever was typed since. */
  putBack(text: string, attachments?: readonly ChatAttachment[]): void;
  addFiles(files: Iterable<File>): Promise<AttachmentError[]>;
  /** Adds a paragraph at the draft's end. */
  appendText(text: string): void;
}
