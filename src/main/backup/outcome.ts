import type { MaintenanceFailureCode } from '../../bridge/channels/install.ts';
import { FULL_DISK } from '../../shared/full-disk.ts';
import { isBackendUpdateInFlight } from '../engine-state/index.ts';
import { canInvokeOstrelCli } from '../install/index.ts';
import { maskSecrets } from '../log/index.ts';

/** A store may have gigabytes. */
export const LONG = { timeoutMs: 30 * 60_000 };

/** A full disk fails any step, and says nothing about the archive. */
export function failed(error: MaintenanceFailureCode, reason = '') {
  if (FULL_DISK.test(reason)) return { success: false, error: 'disk-full' } as const;
  return { success: false, error, ...(reason && { reason: maskSecrets(reason.replace(/^Error: /, '')) }) } as const;
}

/** Why the engine's commands can't run now. */
export function refusal() {
  if (isBackendUpdateInFlight()) return failed('backend-update-in-progress');
  return canInvokeOstrelCli() ? undefined : failed('not-installed');
}
