import type { BackendSelfCheck } from '../../shared/engine/diagnostics.ts';
import { call, later } from '../channel.ts';

/** One line of an installation's output, and where the installation stands. */
export interface InstallProgress {
  /** 1 to 7, never going back; 0 for a notice that belongs to no step. */
  step: number;
  totalSteps: number;
  title: string;
  /** The latest line, cut to a length that fits the screen. */
  detail: string;
  /** Every line so far. */
  log: string;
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

export type RunOutcome = { success: true } | { success: false; error: string };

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
  'inspect-install-target': call<[], { repoPath: string }>(),
  /** Installs the engine from the user's own terminal. Null where the build has no source to fetch it from. */
  'get-manual-install-command': call<[], string | null>(),
  'validate-quorvel-home': call<[folder: string], boolean>(),
  /** True once the folder is chosen; it takes effect at the next start. */
  'adopt-quorvel-home': call<[folder: string], boolean>(),
  'get-quorvel-version': call<[], string | null>(),
  'refresh-quorvel-version': call<[], string | null>(),
  'get-engine-ref': later(),
  'run-quorvel-doctor': call<[], string>(),
  'run-quorvel-update': later(),
  'retry-backend-update': later(),
  'get-backend-update-status': call<[], null>(),
  'check-openclaw': call<[], boolean>(),
  'run-claw-migrate': later(),
  'oauth-login': later(),
  'run-quorvel-backup': later(),
  'run-quorvel-import': later(),
  'run-quorvel-dump': later(),
  'discover-memory-providers': call<[profile?: string], MemoryProviderInfo[]>(),
  'read-logs': call<[file?: string, lines?: number], LogTail>(),
};
