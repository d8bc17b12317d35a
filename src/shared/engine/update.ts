import type { BackendUpdateDiagnostic } from './diagnostics.ts';

/** Why an installation or an update led nowhere. The page has the words, below `install.failures`. */
export const RUN_FAILURES = [
  'backend-update-in-progress',
  'backend-startup-owner-changed',
  'root-locked',
  'cancelled',
  'engine-needed',
  'backend-runtime-not-clean',
  'backend-locker-cleanup-unverified',
  'not-installed',
  'unknown-build',
  'incomplete-build',
  'password-cancelled',
  'no-curl',
  'no-script',
  'script-denied',
  'spawn-failed',
  'installer-busy',
  'no-python',
  'git-missing',
  'disk-full',
  'payload-damaged',
  'installer-failed',
  'not-replaced',
  'post-install-managed-runtime-not-converged',
  'program-missing',
  'startup-failed',
  'backend-ref-commit-failed',
  'update-unconfirmed',
  'unexpected',
] as const;

export type RunFailureCode = (typeof RUN_FAILURES)[number];

export const isRunFailureCode = (value: unknown): value is RunFailureCode =>
  RUN_FAILURES.includes(value as RunFailureCode);

/** What a run has to say on its way without ending for it. The page has the words, below `install.notices`. */
export type RunNotice =
  | 'patch-failed'
  | 'gateway-not-restarted'
  | 'log-incomplete'
  | 'inventory-incomplete'
  | 'records-unreadable'
  | 'stop-incomplete'
  | 'lockers-unverified'
  | 'venv-blocked'
  | 'bytecode-left';

/** What a run does before the installer's seven steps, and after them. */
export type RunStage = 'preparing' | 'downloading' | 'starting';

/** Where the automatic update stands that keeps the engine at this build's version. */
export interface BackendUpdateStatus {
  state: 'running' | 'done' | 'error' | 'blocked' | 'warn-newer';
  /** The version that this build was made for. */
  target: string;
  startedAt?: number;
  error?: RunFailureCode;
  blockReason?: 'attempts-exhausted';
  attempts?: number;
  diagnostic?: BackendUpdateDiagnostic;
  /** With "done": the folder that now holds what the user had put into the engine's program folder. */
  keptAt?: string;
}
