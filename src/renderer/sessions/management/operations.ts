/*
 * Carries out renaming, moving and exporting through the window's API, and reports a rename or
 * move with publish only after the request has succeeded. A failure is thrown to the caller, which
 * has to show it. Moving and exporting ask isCurrent between their steps, while renaming leaves
 * that to publish.
 */
import { t } from '../../i18n/index.ts';
import { toast } from '../../ui/index.ts';
import { raise } from '../../window-events.ts';
import type { SessionManagementChange } from './changes.ts';
import type { SessionManagementEntry, SessionOwner } from './types.ts';

/** What the menu's entries ask of the main process. Each fails with words for the user, and stops with its owner. */
export function createOperations(
  owner: SessionOwner,
  isCurrent: () => boolean,
  publish: (change: SessionManagementChange) => void,
) {
  const api = window.ostrelAPI;
  const unverified = () => new Error(t('navigation.sessionMenu.operationFailed'));

  async function rename({ id }: SessionManagementEntry, title: string): Promise<void> {
    await api.updateSessionTitle(id, title, owner.profile);
    publish({ kind: 'rename', id, title });
  }

  async function move({ id, contextFolder }: SessionManagementEntry, to: string | null): Promise<void> {
    // A blank folder means none, so "  " becomes null, and for a chat already without a folder
    // nothing is written.
    const folder = to?.trim() || null;
    if (folder === contextFolder) return;
    const written = await api.setSessionContextFolder(id, folder, owner.profile);
    if (!isCurrent()) return;
    // The folder is read back, and only if it equals the one asked for is the move announced.
    if (written !== true || (await api.getSessionContextFolder(id, owner.profile)) !== folder) throw unverified();
    if (!isCurrent()) return;
    publish({ kind: 'folder', id, folder });
    raise('ostrel-session-context-folder-changed', { sessionId: id });
  }

  async function moveToNewFolder(entry: SessionManagementEntry): Promise<void> {
    // Without a chosen folder nothing happens, and that is no failure.
    const folder = await api.selectFolder();
    if (folder && isCurrent()) await move(entry, folder);
  }

  async function exportRecord({ id }: SessionManagementEntry): Promise<void> {
    const folder = await api.pickExportDir();
    if (!folder || !isCurrent()) return;
    const result = await api.exportSession(id, folder, undefined, owner.profile);
    // A failed export comes back as a result, so it is thrown here to reach the caller like a
    // rejected request.
    if (!result.ok) throw new Error(result.error || t('navigation.sessionMenu.exportFailed'));
    if (isCurrent()) toast(t('navigation.sessionMenu.exportDone'), { tone: 'ok' });
  }

  return { rename, move, moveToNewFolder, exportRecord };
}
