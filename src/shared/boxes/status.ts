import type { DiscoveredBox } from './discovered-box.ts';
import type { ManagedSkill } from './managed-skill-view.ts';
import type { BoxNotice, BoxSnapshot, boxReportCodes, WithdrawalItem } from './snapshot.ts';

export interface BoxWithdrawal {
  id: string;
  contextId: string;
  serialNumber: string;
  items: WithdrawalItem[];
}

/** All that the page knows of the active profile's box. */
export interface BoxStatus {
  /** "deferred": saved or prepared, but not in effect yet; the code says what it waits for. */
  phase: 'disabled' | 'idle' | 'syncing' | 'ready' | 'deferred' | 'failed';
  /** With "disabled": whether there is a box isn't known yet. */
  isOpening?: boolean;
  profile: string;
  needsAddress: boolean;
  /** The box that the data root remembered when the profile was activated. */
  connectedSerial?: string;
  /** Names the activation and the box. An action that carries an earlier one is refused. */
  contextId?: string;
  code?: string;
  progress?: 'discovering' | 'reading' | 'preparing' | 'applying';
  canCancel?: boolean;
  discoveredBoxes?: DiscoveredBox[];
  /** Why the last search found nothing. */
  searchCode?: string;
  /** Where the connected box was, and another one has answered since. */
  strangerAt?: string;
  snapshot?: BoxSnapshot;
  /** The shared skills that the profile's engine loads from the disk; missing while that can't be read. */
  sharedSkills?: ManagedSkill[];
  /** The same of another profile that was asked for. */
  otherSkills?: ManagedSkill[];
  withdrawal?: BoxWithdrawal;
  lastSyncAt?: string;
  reportStatus?: 'sent' | 'partial' | 'blocked' | 'failed';
  reportReason?: 'wrong-box' | 'stopped' | 'busy' | 'failed';
  reportIgnoredCodes?: (typeof boxReportCodes)[number][];
  lastReportAt?: string;
  pendingReportDays?: number;
}

export type PresentationAction =
  'take-withdrawal' | 'unread' | 'mark-read' | 'skip' | 'close-notice' | 'take-notice' | 'read';

export interface PresentationResult {
  ok: boolean;
  code?: string;
  contextId?: string;
  serialNumber?: string;
  withdrawal?: BoxWithdrawal;
  unreadNoticeIds?: string[];
  skipped?: boolean;
  notice?: BoxNotice;
}

/** What an engine's session says that it runs on. */
export interface BoxConsumerInfo {
  provider?: unknown;
  model?: unknown;
  base_url?: unknown;
  mcp_servers?: unknown;
}

export interface BoxConsumer {
  connectionIdentity: string;
  info?: BoxConsumerInfo;
}
