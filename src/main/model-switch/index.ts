/**
 * Changes of a profile's default model and credentials, carried through to its running processes.
 *
 * - A default counts only once the profile's private server has proved it. Nothing is rolled back.
 * - A key of the user's own is read through a bound provider, `custom:NAME`: one name, one address, one key.
 */
export { createModelSwitch } from './handlers.ts';
