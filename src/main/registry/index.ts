/** The public registry of extensions: its index, its list of models, and installing one item on this machine. */
export { createRegistryHandlers } from './handlers.ts';
