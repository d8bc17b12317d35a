/** What the application adds to a stock engine's server: the chat socket in its gateway, and a model library. */
export { ensureLocalDashboardCompatibility, PATCH_NOTE, readPatchNote } from './local.ts';
export {
  compatibilityWarning,
  type DashboardCompatResult,
  PATCH_PROGRAM,
  patchInput,
  patchNotRun,
  SERVER_SOURCE,
} from './program.ts';
