import type { ConnectionMode } from '../../../shared/engine/connection.ts';
import type { CachedSession } from '../../../shared/history/sessions.ts';
import type { MenuPlace } from '../../ui/index.ts';

/** Whose conversations are managed. */
export interface SessionOwner {
  profile: string;
  /** Absent until the connection has been read. */
  source?: ConnectionMode;
  /** Rises with every change of connection, data root or sign-in. */
  revision: number;
}

/** The conversations that stand in tabs. */
export interface OpenSessions {
  /** Leads into the message field of the chat in sight. False where there is none. */
  goOnTyping(): boolean;
  openSessionIds(profile: string): string[];
  isDeletingBusySession(sessionId: string, profile: string): boolean;
  /** The first words of what was written there and not sent. */
  unsentIn(sessionId: string, profile: string): string[];
  /** Empty for a conversation without a name. */
  openSessionTitle(sessionId: string, profile: string): string;
  handleSessionDeleted(sessionId: string, profile: string): void;
  handleSessionRenamed(sessionId: string, profile: string, title: string): void;
}

/** Which list a menu or a rename belongs to. */
export type Origin = 'sidebar' | 'history';

/** What a list knows of the conversation whose menu it opens. */
export interface SessionManagementEntry {
  id: string;
  title: string;
  /** Null: it has none. Absent: not read yet. */
  contextFolder?: string | null;
  /** The folders verified for deletion. Null: they could not be verified. Absent: the list doesn't verify. */
  deletionFolders?: readonly string[] | null;
  deletionUpgradeRequired?: boolean;
  onDeletionScopeChanged?(resultUnknown?: boolean): void;
}

export interface MenuTarget extends SessionManagementEntry {
  place: MenuPlace;
  origin: Origin;
  /** Scrolling it closes the menu. */
  list: HTMLElement | null;
}

export interface ManagementView {
  menu?: MenuTarget;
  deleting?: MenuTarget;
  rename?: { target: MenuTarget; value: string; error?: string };
  /** An operation runs; no other begins meanwhile. */
  busy: boolean;
  /** The folders that a conversation can be moved to, with their labels. */
  projects: ReadonlyMap<string, string>;
  /** The pinned conversations, however old they are. */
  pinnedRows: readonly CachedSession[];
}
