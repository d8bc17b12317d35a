/** Pictures and files that a conversation shows: reading, saving and opening them. */
export { createMedia } from './handlers.ts';
export { opensAsDocument, openWithoutRunning } from './open.ts';
