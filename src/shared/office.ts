type OfficeFailureCode =
  | 'no-repository'
  | 'tool-not-run'
  | 'tool-failed'
  | 'not-installed'
  | 'port-taken'
  | 'server-not-started'
  | 'adapter-not-started'
  | 'server-exited'
  | 'adapter-exited'
  | 'not-ready'
  /** `reason` is all there is to say: a program's own complaint, or a sentence in the user's language. */
  | 'said';

export interface OfficeFailure {
  code: OfficeFailureCode;
  values?: Record<string, string | number>;
}

export interface KavrinStatus {
  cloned: boolean;
  /** Also when the SSH host has one that answers; so is `running`. */
  installed: boolean;
  devServerRunning: boolean;
  adapterRunning: boolean;
  running: boolean;
  port: number;
  /** By another program. */
  portInUse: boolean;
  wsUrl: string;
  /** What last went wrong in one of the two programs. */
  error: OfficeFailure | null;
  /** Where the office on the SSH host answers. */
  remoteUrl: string | null;
  remoteSource: 'ssh' | null;
}

export interface KavrinSetupProgress {
  step: 1 | 2;
  totalSteps: 2;
  title: string;
  detail: string;
  /** All of the set-up's text so far. */
  log: string;
}

export type KavrinResult = { success: true } | { success: false; error: OfficeFailure };
