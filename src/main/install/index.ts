/** Installs the engine, keeps it at this build's version, and tells whether it is sound. */

export { sudoAccepts } from './administrator/sudo.ts';
export { createInstallation, type Installation } from './installation.ts';
export { canInvokeOstrelCli } from './program.ts';
export type { EngineRuntimes } from './replacement/runtimes.ts';
