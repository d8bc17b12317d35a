export { erasingEnded, finishDeletions } from './eraser.ts';
export { createLocalDeletion } from './local-deletion.ts';
export { clearStagedAttachments, erasePastedWith } from './pasted-files.ts';
