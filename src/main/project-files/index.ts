/** A chat's folder on this machine: listing, watching and opening what lies in it. */
export { createProjectFileHandlers } from './handlers.ts';
