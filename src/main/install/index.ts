import { createSelfCheckRecord } from './self-check-record.ts';
import { createUpdateFlag } from './update-flag.ts';

export const {
  markBackendUpdateInFlight,
  isBackendUpdateInFlight,
  backendUpdateGeneration,
  acquireBackendVerificationLease,
} = createUpdateFlag();

export const { getBackendSelfCheck, onBackendSelfCheck, setBackendSelfCheck, forgetSelfCheck } =
  createSelfCheckRecord();

export {
  engineCommand,
  getEnhancedPath,
  HIDDEN_SUBPROCESS_OPTIONS,
  ostrelCliArgs,
  PYTHON_UTF8_ENV,
  stripAnsi,
} from './engine-command.ts';
export { offlineToolPaths, validateInstallLayout } from './layout.ts';
export { redactInstallerText } from './redaction.ts';
