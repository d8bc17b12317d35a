/** Managing stored conversations: the history of all chats, the menu of one, and deleting. */

export { SessionDeletionDialog } from './deletion/deletion-dialog.tsx';
export { HISTORY_DIALOG_ID, Sessions, type SessionsProps } from './history/sessions.tsx';
export { withChange } from './management/changes.ts';
export type { SessionManagementController } from './management/controller.ts';
export { ManagedRow } from './management/managed-row.tsx';
export { SessionManagementProvider, useSessionManagement } from './management/provider.tsx';
