/** Changes of a profile's default model and credentials, carried through to its running processes. */
export { createModelSwitch } from './handlers.ts';
