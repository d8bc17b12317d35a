/** Scheduled jobs. The engine owns and runs them; these are the roads to it. */
export { releaseBoxJobs } from './box-jobs.ts';
export { createScheduleHandlers } from './handlers.ts';
export { endRuns } from './local-runs.ts';
export { pauseOverdueJobs, resumeJobs } from './overdue.ts';
