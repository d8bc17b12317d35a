import type { AgreedImport, ImportQuestion } from '../../shared/engine/backup.ts';
import type { BackendSelfCheck } from '../../shared/engine/diagnostics.ts';
import type { BackendUpdateStatus, RunFailureCode, RunNotice, RunStage } from '../../shared/engine/update.ts';
import { call } from '../channel.ts';

/** One line of an installation's output, and where the installation stands. */
export interface InstallProgress {
  /** 1 to 7, never going back; 0 for what the installer has no part in. */
  step: number;
  totalSteps: number;
  title: string;
  /** The latest line, cut to a length that fits the screen. */
  detail: string;
  /** Every line of the installer so far; with step 0, only what is to be added to them. */
  log: string;
  stage?: RunStage;
  notice?: RunNotice;
}

/** Proof that the installation lacks something that only a new installation brings. */
export interface RecoveryEvidence {
  kind: 'missing_distribution' | 'missing_module';
  profileId: string;
  backendRoot: string;
}

export interface InstallStatus {
  installed: boolean;
  /** Some of the program is there, but not enough to run. Left out in remote mode. */
  programIncomplete?: boolean;
  configured: boolean;
  hasApiKey: boolean;
  /** The engine is known to work. */
  verified: boolean;
  activeProfile: string;
  recoveryEvidence?: RecoveryEvidence;
}

export interface BuildCapabilities {
  distribution: 'online' | 'offline' | 'unknown';
  offlineResourcesReady: boolean;
}

export interface InstallTarget {
  repoPath: string;
  /** What lies there now: nothing, an engine, or a folder that is none. */
  state: 'fresh' | 'update' | 'replace';
}

export type RunOutcome =
  /** `keptAt`: the folder that now holds what the user had put into the engine's program folder. */
  | { success: true; keptAt?: string }
  /** `reason`: the engine's or the system's own words, redacted. */
  | { success: false; error: RunFailureCode; reason?: string };

/** The page has the words, below `install.maintenance`. */
export type MaintenanceFailureCode =
  | 'not-installed'
  | 'backend-update-in-progress'
  | 'root-locked'
  | 'profile-busy'
  /** It was written to after the user had agreed to its replacement. */
  | 'newer-messages'
  | 'archive-unusable'
  /** The archive, or which agents there are, differs from what the user has agreed to. */
  | 'backup-changed'
  /** A link leads to the folder of another agent of the same backup. */
  | 'folder-shared'
  | 'disk-full'
  | 'nothing-to-migrate'
  | 'command-failed';

/** An answer, what messengers and schedules want of the gateway, or a run or task that was begun by hand. */
export type AgentWork = 'chat' | 'gateway' | 'command';

export interface MaintenanceFailure {
  success: false;
  error: MaintenanceFailureCode;
  /** The engine's own words, with keys masked. */
  reason?: string;
  /** With "profile-busy": what the agent is at. */
  work?: AgentWork;
}

export type MaintenanceOutcome<Result = unknown> = ({ success: true } & Result) | MaintenanceFailure;

/** One of several agents that was left as it was, or out of the backup. */
export interface AgentFailure extends MaintenanceFailure {
  agent: string;
}

export interface LogTail {
  content: string;
  path: string;
}

export interface MemoryProviderInfo {
  name: string;
  /** A key of the text catalog for a known provider, else its name. */
  description: string;
  installed: boolean;
  active: boolean;
  envVars: string[];
}

export const installChannels = {
  'check-install': call<[], InstallStatus & BuildCapabilities>(),
  'verify-install': call<[force?: boolean], boolean>(),
  /** Null unless the engine runs on this machine. */
  'backend-self-check': call<[], BackendSelfCheck | null>(),
  /** Installs or repairs the engine; tells its progress by `install-progress`. */
  'start-install': call<[], RunOutcome>(),
  'inspect-install-target': call<[], InstallTarget>(),
  /** Installs the engine from the user's own terminal. Null where the build has no source to fetch it from. */
  'get-manual-install-command': call<[], string | null>(),
  'validate-quorvel-home': call<[folder: string], boolean>(),
  /** True once the folder is chosen; it takes effect at the next start. */
  'adopt-quorvel-home': call<[folder: string], boolean>(),
  'get-quorvel-version': call<[], string | null>(),
  'refresh-quorvel-version': call<[], string | null>(),
  /** The installed engine's stamp; null without one, and for an engine on another machine. */
  'get-engine-ref': call<[], string | null>(),
  'run-quorvel-doctor': call<[profile?: string], string>(),
  /** Updates the engine in place; tells its progress by `install-progress`. */
  'run-quorvel-update': call<[], RunOutcome>(),
  /** Whether an update was begun; how it goes is told by `backend-update`. */
  'retry-backend-update': call<[], { success: boolean }>(),
  'get-backend-update-status': call<[], BackendUpdateStatus | null>(),
  'check-openclaw': call<[], { found: boolean; path: string | null }>(),
  /** What it took and what it left comes as the log of `install-progress`. */
  'run-claw-migrate': call<[], MaintenanceOutcome>(),
  /** Always on this machine's engine. What it prints comes as `oauth-login-progress`. */
  'oauth-login': call<[provider: string, profile?: string], { success: true } | { success: false; error: string }>(),
  'run-quorvel-backup': call<[], MaintenanceOutcome<{ path: string; failures: AgentFailure[] }>>(),
  /** Reads the whole archive. One of a single profile belongs to the one in its name, else to `profile`. */
  'inspect-backup': call<[archive: string, profile?: string], MaintenanceOutcome<{ question: ImportQuestion }>>(),
  /**
   * `agreed` is what `inspect-backup` gave. Answers the agents whose content is the backup's now, and the one that was
   * made active since there was nothing here yet. The schedules that are `paused` had no time but one that has passed.
   */
  'run-quorvel-import': call<
    [archive: string, profile: string | undefined, agreed: AgreedImport],
    MaintenanceOutcome<{ agents: string[]; failures: AgentFailure[]; active?: string; paused?: string[] }>
  >(),
  /** A text for support, with all keys masked. */
  'run-quorvel-dump': call<[profile?: string], string>(),
  'discover-memory-providers': call<[profile?: string], MemoryProviderInfo[]>(),
  'read-logs': call<[file?: string, lines?: number], LogTail>(),
};
