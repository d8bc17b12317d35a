import type { ModelConfig, ModelRoute } from './model-route.ts';

/** Where a change of the default model stopped. */
export type ModelChangeStage =
  | 'preflight'
  | 'worker-stop'
  | 'gateway-stop'
  | 'config-write'
  | 'readback'
  | 'managed-provision'
  | 'gateway-restart'
  | 'dashboard-ready'
  | 'dashboard-transport'
  | 'dashboard-session-create'
  | 'dashboard-session-info'
  | 'dashboard-route-mismatch';

/** What helps. */
type ModelChangeRecovery =
  | 'none'
  | 'retry'
  | 'retry-dashboard'
  | 'wait-or-restart-desktop'
  | 'restart-desktop'
  | 'restart-gateway'
  | 'inspect-gateway-owner'
  | 'close-other-desktop'
  | 'check-remote-runtime';

/** How a change of a profile's default model ended. Nothing is ever rolled back: this says what was left. */
export interface ModelRuntimeTransactionOutcome {
  /** True only when the engine proved the route, or nothing had to change. */
  ok: boolean;
  code: string;
  stage: ModelChangeStage;
  runtimeState: 'unchanged' | 'pending' | 'conflicted' | 'stopped' | 'converged';
  recovery: ModelChangeRecovery;
  /** The route that was read back last. */
  authoritativeConfig: ModelConfig | null;
  /** Whether that is the route asked for, the one before, or neither. */
  configState: 'new' | 'old' | 'unknown';
  /** Milliseconds by stage, and their `total`. */
  timings: Record<string, number>;
}

/** A provider of the user's own, to be kept under its name: "custom" names it after its host. */
export interface PersonalProvider extends ModelRoute {
  /** Only what was typed: the empty text takes the stored key away. Without one the server gets the key it has. */
  key?: string;
  /** Where the edited route led. To another address of the same host its key goes along. */
  formerUrl?: string;
  /** The edited address is a saved model's own. Within private networks its key goes along to a new host, unless one is typed. */
  movesServer?: boolean;
}

/** A server of the user's own without a model, and without a typed key. */
export type RoutedServer = Pick<PersonalProvider, 'provider' | 'baseUrl' | 'formerUrl' | 'movesServer'>;

/** One pooled credential as the engine keeps it. Fields that this version doesn't know go back unchanged. */
export interface CredentialPoolEntry {
  id?: string;
  label?: string;
  auth_type?: string;
  priority?: number;
  source?: string;
  base_url?: string;
  /** The secret is the first of these three that isn't empty. */
  access_token?: string;
  api_key?: string;
  key?: string;
}
