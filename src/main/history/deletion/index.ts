export { erasingEnded, finishDeletions } from './eraser.ts';
export { createLocalDeletion } from './local-deletion.ts';
