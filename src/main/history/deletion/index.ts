export { createLocalDeletion } from './local-deletion.ts';
