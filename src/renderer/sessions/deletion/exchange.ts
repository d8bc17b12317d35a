import type { SessionDeletionPreview } from '../../../shared/history/items.ts';
import { deletionOwnership, failureCode, sameDeletionFolders } from './ownership.ts';

export interface SessionDeletionRequest {
  /** "clear" is the conversation that is open in a tab. */
  kind: 'single' | 'bulk' | 'clear';
  ids: string[];
  title?: string;
  profile: string;
  /** The project folders that the user saw for each id; the preview must report exactly these. */
  folders?: ReadonlyMap<string, readonly string[]>;
}

export type DeletionStatus =
  'unverified' | 'unreachable' | 'upgradeRequired' | 'changed' | 'notWritten' | 'unknownResult';

/** What would be deleted, or why the user can't be asked about it. Never fails. */
export async function readPreview(request: SessionDeletionRequest): Promise<SessionDeletionPreview | DeletionStatus> {
  const { ids, profile, folders } = request;
  try {
    const preview = await window.ostrelAPI.previewSessionDeletion(ids, profile);
    const ownership = deletionOwnership(ids, preview.conversations);
    const isWhole = ownership.size === ids.length && new Set(ownership.values()).size === preview.conversations.length;
    if (!isWhole || typeof preview.token !== 'string' || preview.token.trim() === '') return 'unverified';
    const isAsSeen = [...ownership].every(([id, { projectFolders }]) => {
      const seen = folders ? folders.get(id) : projectFolders;
      return seen && sameDeletionFolders(seen, projectFolders);
    });
    return isAsSeen ? preview : 'changed';
  } catch (failure) {
    const status = REFUSALS.get(failureCode(failure));
    return status === 'upgradeRequired' || status === 'unreachable' ? status : 'unverified';
  }
}

const REFUSALS = new Map<string, DeletionStatus>([
  ['session-deletion-scope-changed', 'changed'],
  ['session-deletion-not-written', 'notWritten'],
  ['session-deletion-ssh-not-written', 'notWritten'],
  ['session-deletion-ownership-unavailable', 'unverified'],
  ['session-deletion-host-unreachable', 'unreachable'],
  ['session-deletion-upgrade-required', 'upgradeRequired'],
]);

/** Deletes what the preview showed, and spends its token. Never fails. */
export async function sendDeletion(
  { kind, ids, profile }: SessionDeletionRequest,
  { conversations, token }: SessionDeletionPreview,
): Promise<'deleted' | DeletionStatus> {
  try {
    if (kind !== 'bulk') {
      await window.ostrelAPI.deleteSession(ids[0] ?? '', profile, token);
      return 'deleted';
    }
    const { requested, deleted } = await window.ostrelAPI.deleteSessions(ids, profile, token);
    return requested === ids.length && deleted === conversations.length ? 'deleted' : 'unknownResult';
  } catch (failure) {
    return REFUSALS.get(failureCode(failure)) ?? 'unknownResult';
  }
}
