/**
 * The public registry of extensions: its index, its list of models, and installing one item on this machine.
 *
 * - Of what the page sends, only an item's id counts, with the digest of what was shown.
 * - An item lands only where nothing is.
 */
export { createRegistryHandlers } from './handlers.ts';
