/** What the screens show of the local engine's state: its automatic update, and its self-check. */
export { confirmLocalBackendRecovery, confirmLocalBackendRepair } from './recovery.ts';
export { BackendSelfCheckSummary, BackendStartupDiagnosis } from './self-check-summary.tsx';
export { backendUpdateFailure, runFailureKey } from './update-words.ts';
export { useRenewedSelfCheck } from './use-self-check.ts';
export { useBackendUpdateStatus, useUpdateHoldsChats } from './use-update-status.ts';
export { getCachedVersion, setCachedVersion } from './version-cache.ts';
