/** A prompt that the engine's gateway sends to the agent on a schedule. Times are ISO texts with their offset. */
export interface CronJob {
  id: string;
  name: string;
  /** As the engine shows it: five-field cron for the jobs that this application makes. */
  schedule: string;
  prompt: string;
  state: 'active' | 'paused' | 'completed';
  enabled: boolean;
  next_run_at: string | null;
  last_run_at: string | null;
  last_status: string | null;
  last_error: string | null;
  last_delivery_error: string | null;
  provider: string | null;
  model: string | null;
  base_url: string | null;
  provider_snapshot: unknown;
  model_snapshot: unknown;
  latest_execution: Record<string, unknown> | null;
  repeat: { times: number | null; completed: number } | null;
  deliver: string[];
  skills: string[];
  script: string | null;
}

export interface CronDeliveryTarget {
  id: string;
  name: string;
  /** The messenger knows to whom results go. */
  home_target_set: boolean;
  home_env_var: string | null;
}

export interface CronResult {
  success: boolean;
  error?: string;
  /** Of an immediate run that didn't succeed. */
  outcome?: 'failed' | 'queued' | 'skipped' | 'stopped' | 'unheard' | 'unconfirmed';
}

/** The `last_error` of a job whose run ended with its process, before its outcome could be stored. */
export const RUN_CUT_OFF = 'run-cut-off';

export const BACKEND_UPDATE_IN_PROGRESS = 'backend-update-in-progress';
/** The new job left, but no answer came: it may have been made. */
export const JOB_IN_DOUBT = 'job-in-doubt';
