/**
 * Scheduled jobs. The engine owns and runs them; these are the roads to it.
 *
 * - A job's route counts only once it was read back, and names no address for a box's model.
 * - Texts go into a command behind `=` or `--`, or it would take them for options.
 * - What a job leaves at work carries its agent's name, and ends with it.
 */
export { releaseBoxJobs } from './box-jobs.ts';
export { createScheduleHandlers } from './handlers.ts';
export { endRuns } from './local-runs.ts';
export { pauseOverdueJobs, resumeJobs } from './overdue.ts';
