import type { SessionManagementEntry, SessionOwner } from './types.ts';

/** What the menu can do for a conversation, and the key of the line that says why not more. */
export function availability({ source }: SessionOwner, { contextFolder }: SessionManagementEntry) {
  const isLocal = source === 'local';
  const can = {
    change: source !== undefined,
    move: isLocal && contextFolder !== undefined,
    export: isLocal,
  };
  const reason =
    (!can.change && 'navigation.sessionMenu.sourceReadPending') ||
    (!isLocal && 'navigation.sessionMenu.localOperationsUnavailable') ||
    (!can.move && 'navigation.sessionMenu.folderReadPending');
  return { can, reason: reason || undefined };
}
