/** Finds what is wrong with a profile's files, explains it, and repairs some of it when the user asks. */

export { createConfigHealthHandlers } from './handlers.ts';
