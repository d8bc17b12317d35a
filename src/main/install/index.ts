/**
 * Installs the engine, keeps it at this build's version, and tells whether it is sound.
 *
 * - A replacement copies the store, stops what runs on the engine, installs, proves, stamps, or goes back.
 * - Gateways that ran are started again, however that ended.
 * - An update that nobody has asked for waits until nobody needs the engine, also just before its first stop.
 */

export { sudoAccepts } from './administrator/sudo.ts';
export { createInstallation, type Installation } from './installation.ts';
export { canInvokeOstrelCli } from './program.ts';
export type { EngineRuntimes } from './replacement/runtimes.ts';
