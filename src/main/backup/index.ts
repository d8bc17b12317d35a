/** Saves all profiles with their conversations, and brings back what was saved. */

export { adoptLeftBoxRecords } from './box-record.ts';
export { resumeLeftJobs } from './brought-jobs.ts';
export { createBackupHandlers } from './handlers.ts';
export { removeBackupLeftovers } from './leftovers.ts';
