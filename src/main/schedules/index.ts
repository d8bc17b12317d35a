/** Scheduled jobs. The engine owns and runs them; these are the roads to it. */
export { createScheduleHandlers } from './handlers.ts';
