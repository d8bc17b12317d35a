export { listManagedPictures } from './image-folder.ts';
export { mergeStoredPromptImageAttachments } from './merge.ts';
export {
  deletePromptImageAttachments,
  loadPromptImageAttachments,
  persistPromptImageAttachments,
} from './prompt-images.ts';
export { createImageRoom } from './room.ts';
