/** Managing stored conversations: the history of all chats, the menu of one, and deleting. */

export { SessionDeletionDialog } from './deletion/deletion-dialog.tsx';
export type { SessionDeletionRequest } from './deletion/exchange.ts';
