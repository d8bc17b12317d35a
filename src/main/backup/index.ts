/** Saves a profile with its conversations, and brings back what was saved. */

export { createBackupHandlers } from './handlers.ts';
