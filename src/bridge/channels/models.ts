import type { ChatReadiness } from '../../shared/chat/readiness.ts';
import type {
  CredentialPoolEntry,
  ModelRuntimeTransactionOutcome,
  PersonalProvider,
  RoutedServer,
} from '../../shared/models/model-change.ts';
import type { CatalogRefreshStatus, ProviderModelDiscovery } from '../../shared/models/model-discovery.ts';
import type { ActiveModelConfig, ModelApiMode, ModelRouteOverride } from '../../shared/models/model-route.ts';
import type {
  ContextAccountOffer,
  ContextAccountQuery,
  ListedModel,
  SavedModel,
  SavedModelFields,
} from '../../shared/models/saved-model.ts';
import type { SessionModelOverride, SessionRouteRecord } from '../../shared/models/session-route.ts';
import type { TokenReplacement } from '../../shared/models/token-replacement.ts';
import { call } from '../channel.ts';

type ApiMode = '' | ModelApiMode;
type RouteOfProfile = [provider: string, model: string, baseUrl: string, profile?: string, apiMode?: ApiMode];

export const modelsChannels = {
  /** The provider's id, "custom:NAME". Rejects with what the user is to read. See `set-env` for running answers. */
  'bind-personal-provider': call<[input: PersonalProvider, profile?: string], string | null>(),
  /** Where in `.env` a server's key is kept that it gets while none is typed; '' for elsewhere, null when it gets none. */
  'find-server-key': call<[server: RoutedServer, profile?: string], string | null>(),
  /**
   * Writes at once. A credential also renews the profile's engine processes: now, or without being waited for as soon
   * as no chat is at work. False when they couldn't be renewed.
   */
  'set-env': call<[key: string, value: string, profile?: string], boolean>(),
  /** Whether a saved change waits for a running answer to end. Setting a default model then waits for it too. */
  'is-engine-renewal-waiting': call<[profile?: string], boolean>(),
  /** For a chat whose relay token was refused. Answers once the profile's engine can be used with the new one. */
  'replace-relay-token': call<[profile?: string], TokenReplacement>(),
  'validate-chat-readiness': call<[profile?: string, override?: ModelRouteOverride], ChatReadiness>(),
  'get-model-config': call<[profile?: string], ActiveModelConfig>(),
  /** True once the engine has proved the route. Without an API mode the saved model's is taken; '' takes it away. */
  'set-model-config': call<[...RouteOfProfile, onlyIfUnconfigured?: boolean], boolean>(),
  'set-model-config-detailed': call<RouteOfProfile, ModelRuntimeTransactionOutcome>(),
  'generate-api-server-key': call<[profile?: string], { key: string }>(),
  /** Without a key the profile's is used, if it belongs to this address. */
  'discover-provider-models': call<
    [provider: string, baseUrl?: string, apiKey?: string, profile?: string],
    ProviderModelDiscovery
  >(),
  'get-model-context-window': call<
    [provider: string, model: string, baseUrl?: string, profile?: string],
    number | null
  >(),
  'prepare-model-context-window': call<RouteOfProfile>(),
  'get-model-context-account': call<[query: ContextAccountQuery, profile?: string], ContextAccountOffer | null>(),
  'bind-model-context-account': call<[token: string, provider: string], boolean>(),
  /** Null when nobody has said. */
  'get-model-vision-capability': call<RouteOfProfile, boolean | null>(),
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
  'get-credential-pool': call<[profile?: string], Record<string, CredentialPoolEntry[]>>(),
  'set-credential-pool': call<[provider: string, entries: CredentialPoolEntry[], profile?: string], true>(),
  'add-credential-pool-entry': call<
    [provider: string, apiKey: string, label: string, profile?: string],
    CredentialPoolEntry[]
  >(),
  'refresh-model-catalog': call<[profile?: string], { status: CatalogRefreshStatus }>(),
  'list-models': call<[profile?: string], ListedModel[]>(),
  /** A route that is saved already is answered as it stands; only its vision flag follows. */
  'add-model': call<
    [
      name: string,
      provider: string,
      model: string,
      baseUrl: string,
      contextLength?: number | null,
      apiMode?: ApiMode,
      profile?: string,
      supportsVision?: boolean | null,
    ],
    SavedModel
  >(),
  /**
   * Saves a model at a server that a stranger has named. It gets no key until the user types one for it. Resolves once no
   * engine would send it another; null where the engine's settings can't be written.
   */
  'add-registry-model': call<
    [model: Pick<SavedModel, 'name' | 'model' | 'baseUrl'>, profile?: string],
    SavedModel | null
  >(),
  'remove-model': call<[id: string, profile?: string], boolean>(),
  /** A context length of null takes it away. */
  'update-model': call<
    [id: string, fields: SavedModelFields, contextLength?: number | null, profile?: string],
    boolean
  >(),
};
