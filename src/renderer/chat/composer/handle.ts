import type { ChatAttachment } from '../../../shared/chat/attachment.ts';
import type { AttachmentError } from '../attachments/index.ts';

/** What others may do with a tab's composer. */
export interface ComposerHandle {
  focus(): void;
  /** Empties the draft. */
  clear(): void;
  /** Puts back a message that didn't go out, unless something was typed since. */
  restoreDraftIfEmpty(text: string, attachments: readonly ChatAttachment[]): void;
  /** Puts back what stands nowhere else, in front of whatever was typed since. */
  putBack(text: string, attachments?: readonly ChatAttachment[]): void;
  addFiles(files: Iterable<File>): Promise<AttachmentError[]>;
  /** Adds a paragraph at the draft's end. */
  appendText(text: string): void;
}
