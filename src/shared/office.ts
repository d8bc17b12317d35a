export interface KavrinStatus {
  cloned: boolean;
  installed: boolean;
  devServerRunning: boolean;
  adapterRunning: boolean;
  running: boolean;
  port: number;
  /** By another program. */
  portInUse: boolean;
  wsUrl: string;
  /** What one of the two programs last complained of; empty when neither did. */
  error: string;
}

export interface KavrinSetupProgress {
  step: 1 | 2;
  totalSteps: 2;
  title: string;
  detail: string;
  /** All of the set-up's text so far. */
  log: string;
}

/** `error` is a line for the log's reader; the page puts its own words above it. */
export type KavrinResult = { success: true } | { success: false; error: string };
