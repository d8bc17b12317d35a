export { mergeStoredPromptImageAttachments } from './merge.ts';
export {
  deletePromptImageAttachmentsForSession,
  loadPromptImageAttachments,
  persistPromptImageAttachments,
} from './prompt-images.ts';
export { createImageRoom } from './room.ts';
