export { createLocalDeletion } from './local-deletion.ts';
export { finishDeletions } from './unfinished.ts';
