import type {
  BackgroundExchange,
  BackgroundTaskState,
  ContinuationItem,
  EarlierSlice,
  HistoryContentRef,
  HistoryCursor,
  HistoryItem,
  HistorySlice,
  LocalErrorRecord,
  PreparedPrompt,
  SessionDeletionOwnership,
  SessionDeletionPreview,
  SessionDeletionResult,
} from '../../shared/history/items.ts';
import type { HistoryContentPage } from '../../shared/history/pages.ts';
import type {
  CachedSession,
  FollowedSession,
  SessionListScope,
  SessionSearchResult,
  SessionSearchScope,
  SessionSummary,
} from '../../shared/history/sessions.ts';
import { call } from '../channel.ts';

export const historyChannels = {
  'list-sessions': call<[limit?: number, offset?: number, profile?: string], SessionSummary[]>(),
  'is-finished-history': call<[sessionId: string, profile: string], boolean>(),
  'get-session-messages': call<[sessionId: string, profile?: string], HistoryItem[]>(),
  /** The newest turns, or those before `from`; never more than can be read without holding anybody up. */
  'get-session-messages-slice': call<[sessionId: string, profile?: string, from?: HistoryCursor], HistorySlice>(),
  /** The same for the session that the conversation had before this one, until it was compressed; null without one. */
  'get-earlier-session-slice': call<[sessionId: string, profile?: string, from?: HistoryCursor], EarlierSlice | null>(),
  'get-session-message-content-page': call<[ref: HistoryContentRef, offset: number], HistoryContentPage>(),
  'record-session-continuation': call<[sessionId: string, items: ContinuationItem[], profile?: string], true>(),
  'record-session-local-error': call<[sessionId: string, record: LocalErrorRecord, profile?: string], true>(),
  /** Forgets the failures of these prompts since then, in Unix seconds: the user has the prompts back. */
  'withdraw-session-local-errors': call<
    [sessionId: string, prompts: readonly string[], since: number, profile?: string],
    boolean
  >(),
  /** To be called once the engine has the prompt. */
  'record-typed-words': call<[sessionId: string, words: PreparedPrompt, profile?: string], void>(),
  'record-session-background-exchange': call<
    [parentSessionId: string, exchange: BackgroundExchange, profile?: string],
    boolean
  >(),
  'record-session-background-task': call<
    [parentSessionId: string, taskId: string, question: string, profile?: string],
    boolean
  >(),
  'get-session-background-task-state': call<[taskId: string, profile?: string], BackgroundTaskState>(),
  'get-session-context-folder': call<[sessionId: string, profile?: string], string | null>(),
  'set-session-context-folder': call<[sessionId: string, folder: string | null, profile?: string], true>(),
  'list-recent-session-context-folders': call<[limit?: number, profile?: string], string[]>(),
  'list-cached-sessions': call<
    [limit?: number, offset?: number, profile?: string, scope?: SessionListScope],
    CachedSession[]
  >(),
  /** Without a limit it answers all conversations of the scope, which may be thousands. */
  'sync-session-cache': call<[profile?: string, scope?: SessionListScope, limit?: number], CachedSession[]>(),
  'follow-sessions': call<[sessionIds: string[], profile?: string], FollowedSession[]>(),
  'update-session-title': call<[sessionId: string, title: string, profile?: string], void>(),
  'get-session-deletion-ownership': call<[sessionIds: string[], profile?: string], SessionDeletionOwnership[]>(),
  'preview-session-deletion': call<[sessionIds: string[], profile?: string], SessionDeletionPreview>(),
  'delete-session': call<[sessionId: string, profile?: string, token?: string], void>(),
  'delete-sessions': call<[sessionIds: string[], profile?: string, token?: string], SessionDeletionResult>(),
  'search-sessions': call<
    [query: string, limit?: number, profile?: string, scope?: SessionSearchScope],
    SessionSearchResult[]
  >(),
};
