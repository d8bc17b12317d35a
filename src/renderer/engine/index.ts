/** What the screens show of the local engine's state: its automatic update, and its self-check. */
export { confirmLocalBackendRecovery, confirmLocalBackendRepair, verifyBackendInstallation } from './recovery.ts';
export { BackendSelfCheckSummary, BackendStartupDiagnosis } from './self-check-summary.tsx';
export { backendUpdateFailure, progressKey, runFailureKey } from './update-words.ts';
export { useBackendSelfCheck } from './use-self-check.ts';
export { useBackendUpdateStatus, useUpdateHoldsChats } from './use-update-status.ts';
export { getCachedVersion, setCachedVersion } from './version-cache.ts';
