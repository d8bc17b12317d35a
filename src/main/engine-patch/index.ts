/**
 * What the application adds to a stock engine's server: the chat socket in its gateway, and a model library.
 *
 * - The engine's own Python must load the patched file before it takes the other's place, which stays as `.orig`.
 * - On an SSH host it runs before each connection, here once for each installed engine.
 */
export { ensureLocalDashboardCompatibility, PATCH_NOTE, readPatchNote } from './local.ts';
export {
  compatibilityWarning,
  type DashboardCompatResult,
  PATCH_PROGRAM,
  patchInput,
  patchNotRun,
  SERVER_SOURCE,
} from './program.ts';
