import type { ChatReadiness } from '../../shared/chat/readiness.ts';
import type { ModelConfig, ModelRouteOverride } from '../../shared/models/model-route.ts';
import type { SavedModel } from '../../shared/models/saved-model.ts';
import type { SessionModelOverride, SessionRouteRecord } from '../../shared/models/session-route.ts';
import { call, later } from '../channel.ts';

export const modelsChannels = {
  'bind-personal-provider': later(),
  'set-env': later(),
  'validate-chat-readiness': call<[profile?: string, override?: ModelRouteOverride], ChatReadiness>(),
  'get-model-config': call<[profile?: string], ModelConfig>(),
  'set-model-config': later(),
  'set-model-config-detailed': later(),
  'generate-api-server-key': later(),
  'discover-provider-models': later(),
  'get-model-context-window': later(),
  'prepare-model-context-window': later(),
  'get-model-context-account': later(),
  'bind-model-context-account': later(),
  /** Null when nobody has said. */
  'get-model-vision-capability': call<
    [provider: string, model: string, baseUrl: string, profile?: string, apiMode?: string],
    boolean | null
  >(),
  'get-session-model-override': call<[sessionId: string, profile?: string], SessionModelOverride | null>(),
  'set-session-model-override': call<
    [sessionId: string, override: SessionModelOverride | null, profile?: string],
    boolean
  >(),
  /** False when this machine has no store for the profile: then the conversation lives elsewhere, or nowhere yet. */
  'set-session-route-record': call<[sessionId: string, record: SessionRouteRecord, profile?: string], boolean>(),
  'resolve-session-route-migration': call<
    [sessionId: string, model: string, profile?: string],
    SessionRouteRecord | null
  >(),
  'get-credential-pool': later(),
  'set-credential-pool': later(),
  'add-credential-pool-entry': later(),
  'refresh-model-catalog': later(),
  'list-models': call<[profile?: string], SavedModel[]>(),
  'add-model': later(),
  'remove-model': later(),
  'update-model': later(),
};
