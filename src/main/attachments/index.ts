/** Files that the user attaches to a message: what a path is, and a place for those that have none. */
import { inspectAttachmentPath } from './inspect.ts';
import { clearStagedAttachments, listAttachedCopies, stageAttachment } from './staging.ts';

export { clearStagedAttachments, listAttachedCopies };

export const attachmentHandlers = {
  'inspect-attachment-path': inspectAttachmentPath,
  'stage-attachment': stageAttachment,
  'clear-staged-attachments': clearStagedAttachments,
};
