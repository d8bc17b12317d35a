import type { SessionManagementEntry, SessionOwner } from './types.ts';

/** What the menu can do for a conversation, and the key of the line that says why not more. */
export function availability({ source, profile }: SessionOwner, { contextFolder }: SessionManagementEntry) {
  const isLocal = source === 'local';
  const can = {
    change: source !== undefined,
    move: isLocal && contextFolder !== undefined,
    // The request for an export names no profile.
    export: isLocal && profile === 'default',
  };
  const reason =
    (!can.change && 'navigation.sessionMenu.sourceReadPending') ||
    (!isLocal && 'navigation.sessionMenu.localOperationsUnavailable') ||
    (!can.move && 'navigation.sessionMenu.folderReadPending') ||
    (!can.export && 'navigation.sessionMenu.defaultExportOnly');
  return { can, reason: reason || undefined };
}
