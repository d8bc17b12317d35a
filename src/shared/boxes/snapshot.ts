import type { BoxModelState } from './discovered-box.ts';

/** "retained": this run didn't bring it, but what an earlier one brought still works. */
type BoxPartState = 'configured' | 'pending' | 'preparing' | 'partial' | 'retained' | 'unavailable' | 'conflict';

type BoxMcpStage =
  | 'verifying'
  | 'downloading'
  | 'checking-runtime'
  | 'fetching-secrets'
  | 'awaiting-reply'
  | 'awaiting-adoption'
  | 'awaiting-consent';

type BoxFeatureName = 'models' | 'video' | 'knowledgeBase' | 'skills';

export interface BoxFeature {
  state: BoxPartState;
  code?: string;
}

/** What the user is asked to allow. What was allowed before goes on until the answer. */
export interface BoxQuestion {
  /** Names exactly what is asked for: a yes to it allows nothing else. */
  id: string;
  /** Something of this name was allowed before. */
  isChange: boolean;
  /** Where requests would go; missing for a program on this computer. */
  address?: string;
}

export interface BoxModelRow {
  groupKey: string | null;
  displayName: string;
  modelName: string;
  state: BoxModelState;
  supportsImages: boolean;
  maxImages?: number;
  /** The name of its row in `custom_providers`, when the box owns one. */
  providerKey?: string;
  baseUrl: string;
  configured: boolean;
  /** Why this one was left out, alone. */
  code?: string;
  question?: BoxQuestion;
}

export interface BoxMcpRow extends BoxFeature {
  name: string;
  displayName: string;
  type: 'remote' | 'local' | 'unknown';
  stage?: BoxMcpStage;
  /** With the stage "awaiting-consent". */
  question?: BoxQuestion;
}

export interface BoxNotice {
  id: string;
  title: string;
  body: string;
  /** Whatever the box wrote: not always a date. */
  publishedAt: string;
}

export const SKILL_FAILURES = ['sha256-mismatch', 'unpack-failed', 'incompatible-client'] as const;
export type SkillFailureCode = (typeof SKILL_FAILURES)[number];

export interface FailedSkill {
  id: string;
  /** Empty where the box didn't give a proper one. */
  version: string;
  code: SkillFailureCode | 'entry-invalid';
}

/** What the last synchronisation saw of a box, and how much of it stands in the profile. */
export interface BoxSnapshot {
  box: {
    address: string;
    serialNumber: string;
    siteName: string | null;
    siteLocation: string | null;
    consoleVersion: string;
  };
  models: BoxModelRow[];
  /** How many more the box has than can be taken; missing when there are none. */
  excessModels?: number;
  mcpServers?: BoxMcpRow[];
  features: Record<BoxFeatureName, BoxFeature>;
  skillCount: number;
  skills: { id: string; name: string; version: string }[];
  /** The skills that make the feature "partial"; missing when there are none. */
  failedSkills?: FailedSkill[];
  notices: BoxNotice[];
  /** How many more there are that can't be shown; missing when there are none. */
  oddNotices?: number;
  client: {
    latestVersion: string | null;
    /** Only an address on the box itself. */
    downloadUrl: string | null;
    currentVersion: string;
    /** Null when the versions can't be compared. */
    updateAvailable: boolean | null;
  };
}

/** Something that the box no longer publishes, and that was taken out of the profile. */
export interface WithdrawalItem {
  kind: 'model' | 'mcp';
  name: string;
}

/** The services that stand behind the features with a name of their own. */
export const FEATURE_SERVICES = { video: ['video'], knowledgeBase: ['kb', 'kb-read'] } as const;

/** Why a box ignored a part of a usage report, in the order in which the reasons are shown. */
export const boxReportCodes = [
  'other-box',
  'date-out-of-range',
  'skill-snapshot-conflict',
  'skill-snapshot-time-missing',
  'part-invalid',
  'unknown-value',
] as const;
