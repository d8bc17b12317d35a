import type { OrgCurrentReply, SwitchBlockReason } from '../../shared/account.ts';
import { currentRootOwner } from '../accounts/index.ts';
import { isRemoteMode } from '../engine-state/index.ts';

export interface WorkParts {
  /** Answers that are running in the window or the main process. */
  activeRunCount(): number;
  /** Rejects when a server doesn't say. */
  hasActiveDashboardWork(): Promise<boolean>;
}

/** Why the work identity can't be changed right now. */
export async function switchBlockReason(work: WorkParts): Promise<SwitchBlockReason | undefined> {
  if (isRemoteMode()) return 'remote-mode';
  if (work.activeRunCount() > 0) return 'runs-active';
  return work.hasActiveDashboardWork().then(
    (active) => (active ? 'runs-active' : undefined),
    () => 'org-activity-unavailable',
  );
}

export async function currentWorkIdentity(work: WorkParts): Promise<OrgCurrentReply> {
  const owner = currentRootOwner();
  if (owner === 'corrupt' || owner === 'unknown') return { ok: false, error: 'org-status-unavailable' };
  const blockReason = await switchBlockReason(work);
  return {
    ok: true,
    ...(owner?.kind === 'org' ? { kind: 'org', orgId: owner.orgId } : { kind: 'personal' }),
    switchBlocked: blockReason !== undefined,
    ...(blockReason && { blockReason }),
  };
}
