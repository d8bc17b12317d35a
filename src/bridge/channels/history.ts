import { later } from '../channel.ts';

export const historyChannels = {
  'list-sessions': later(),
  'is-finished-history': later(),
  'get-session-messages': later(),
  'get-session-message-content-page': later(),
  'record-session-continuation': later(),
  'record-session-local-error': later(),
  'record-session-background-exchange': later(),
  'record-session-background-task': later(),
  'get-session-background-task-state': later(),
  'get-session-context-folder': later(),
  'set-session-context-folder': later(),
  'list-recent-session-context-folders': later(),
  'list-cached-sessions': later(),
  'sync-session-cache': later(),
  'update-session-title': later(),
  'get-session-deletion-ownership': later(),
  'preview-session-deletion': later(),
  'delete-session': later(),
  'delete-sessions': later(),
  'search-sessions': later(),
};
