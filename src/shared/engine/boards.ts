import { type RemoteFailureCode, saysNothingOfOutcome } from './remote-failure.ts';

export interface KanbanBoard {
  slug: string;
  name: string;
}

/** Times are seconds since the epoch. */
export interface KanbanTask {
  id: string;
  title: string;
  body: string | null;
  assignee: string | null;
  status: string;
  /** Why it has this status, where somebody said so. */
  reason?: string | null;
  /** The higher, the sooner; 0 is normal. */
  priority: number;
  tenant: string | null;
  workspace_kind: string;
  workspace_path: string | null;
  created_by: string | null;
  created_at: number | null;
  started_at: number | null;
  completed_at: number | null;
  result: string | null;
  skills: string[];
  max_retries: number | null;
}

export interface KanbanTaskDetail {
  task: KanbanTask;
  latest_summary?: string | null;
  comments: { author: string | null; body: string; created_at: number }[];
  events: { kind: string; reason?: string | null; created_at: number }[];
}

export interface KanbanTaskInput {
  title: string;
  body?: string;
  assignee?: string;
  priority?: number;
  /** "scratch", "worktree" or "dir:PATH". */
  workspace?: string;
  triage?: boolean;
}

export interface KanbanResult<Data = unknown> {
  success: boolean;
  data?: Data;
  stdout?: string;
  error?: string;
  /** Of an engine on another machine. */
  errorCode?: RemoteFailureCode;
  /** The engine is reached by its address, and offers no boards there. */
  unsupportedMode?: true;
}

/** It left, but its answer was lost: only the board tells whether it was carried out. */
export const isUnheard = ({ success, errorCode }: KanbanResult): boolean => !success && saysNothingOfOutcome(errorCode);

/** The tasks of the office companion on an SSH host. */
export interface CompanionTasks extends KanbanResult<KanbanTask[]> {
  /** The file that holds them. Without one there is no office. */
  source?: string;
}
