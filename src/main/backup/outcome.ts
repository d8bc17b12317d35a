import type { MaintenanceFailure, MaintenanceFailureCode } from '../../bridge/channels/install.ts';
import { FULL_DISK } from '../../shared/full-disk.ts';
import { ArchiveError } from '../archives/index.ts';
import { isBackendUpdateInFlight } from '../engine-state/index.ts';
import { canInvokeOstrelCli } from '../install/index.ts';
import { maskSecrets } from '../log/index.ts';

/** A store may have gigabytes. */
export const LONG = { timeoutMs: 30 * 60_000 };

/** A full disk fails any step, and says nothing about the archive. */
export function failed(error: MaintenanceFailureCode, reason = ''): MaintenanceFailure {
  if (FULL_DISK.test(reason)) return { success: false, error: 'disk-full' };
  return { success: false, error, ...(reason && { reason: maskSecrets(reason.replace(/^Error: /, '')) }) };
}

/** The same for what was thrown. An archive that is too large doesn't fit on this disk. */
export function failedBy(error: unknown, otherwise: MaintenanceFailureCode): MaintenanceFailure {
  if (error instanceof ArchiveError)
    return error.code === 'archive-too-large' ? failed('disk-full') : failed('archive-unusable', error.entry);
  return failed(otherwise, (error as Error).message);
}

/** Why the engine's commands can't run now. */
export function refusal() {
  if (isBackendUpdateInFlight()) return failed('backend-update-in-progress');
  return canInvokeOstrelCli() ? undefined : failed('not-installed');
}
