import { leadsToBoxModel } from '../../../shared/boxes/model-route.ts';
import { QUORVEL_NEWAPI_BASE_URL_DEFAULT } from '../../../shared/cloud-service.ts';
import { managedProviderSlot } from '../../../shared/models/managed-route.ts';
import {
  isApiMode,
  isSameEndpoint,
  type ModelConfig,
  type ModelRoute,
  normalizeOptionalModelApiMode,
} from '../../../shared/models/model-route.ts';
import { isProvidersAddress } from '../../../shared/models/providers.ts';
import type { ListedModel } from '../../../shared/models/saved-model.ts';
import type { SessionModelOverride } from '../../../shared/models/session-route.ts';

/** The route that a chat runs on, and its model's name for people. */
interface ChatRoute extends SessionModelOverride {
  displayName: string;
}

/** The managed relay's own address never goes into a conversation's route: the engine fills it in. */
export function effectiveOverrideBaseUrl(provider: string, baseUrl: string): string {
  const isRelay = isSameEndpoint(baseUrl, QUORVEL_NEWAPI_BASE_URL_DEFAULT);
  return isRelay && managedProviderSlot(provider) ? '' : baseUrl;
}

/** The API mode of the conversation's own route if it has one, else the profile's. */
function effectiveSessionApiMode(
  override: SessionModelOverride | null,
  persisted: string | undefined,
): SessionModelOverride['apiMode'] {
  const mode = (override ? override.apiMode : persisted)?.trim();
  // A slip in `config.yaml` must not take the chat away: the engine says what is wrong with it.
  return mode === '' || isApiMode(mode) ? mode : undefined;
}

/** What a conversation keeps of a choice; without a model it has no route of its own. Throws for an unknown API mode. */
export function sessionModelOverrideForSelection(choice: SessionModelOverride): SessionModelOverride | null {
  const { provider, model, baseUrl, supportsVision } = choice;
  const apiMode = normalizeOptionalModelApiMode(choice.apiMode);
  if (!model) return null;
  return {
    provider,
    model,
    baseUrl: effectiveOverrideBaseUrl(provider, baseUrl),
    ...(apiMode !== undefined && { apiMode }),
    ...(supportsVision !== undefined && { supportsVision }),
  };
}

/** Where the box serves this route now, when it has moved or put another model in its place. */
export function movedBoxRoute(
  route: SessionModelOverride | null,
  rows: readonly ListedModel[],
): SessionModelOverride | null {
  const row = rows.find(
    ({ boxReadOnly, provider }) => boxReadOnly && provider === route?.provider.replace(/^custom:/, ''),
  );
  if (!row || !route?.baseUrl) return null;
  return leadsToBoxModel(route, row) ? null : sessionModelOverrideForSelection(row);
}

/** Whether the maker's relay can carry this route. Another provider's, or the vendor's own address, is paid for there. */
export const mayBeOnRelay = ({ provider, baseUrl }: ModelRoute): boolean =>
  managedProviderSlot(provider) !== undefined && !isProvidersAddress(provider, baseUrl);

/** Without its vendor's prefix. */
export const shortModelName = (model: string) => model.split('/').pop() || model;

/** The route in use. `t` names a model that nobody chose. */
export function chatRoute(
  override: SessionModelOverride | null,
  config: ModelConfig,
  t: (key: string) => string,
): ChatRoute {
  const { provider, model, baseUrl, supportsVision } = override ?? {
    ...config,
    baseUrl: effectiveOverrideBaseUrl(config.provider, config.baseUrl),
  };
  const apiMode = effectiveSessionApiMode(override, config.apiMode);
  const nobodysChoice = () => t(provider === 'auto' ? 'chat.auto' : 'chat.noModel');
  return {
    provider,
    model,
    baseUrl,
    ...(apiMode !== undefined && { apiMode }),
    ...(supportsVision !== undefined && { supportsVision }),
    displayName: shortModelName(model) || nobodysChoice(),
  };
}

/** A model that the engine named in earnest, so that it can be shown or asked for. */
export function isNamedRoute({ provider, model }: { provider: string; model: string }): boolean {
  return [provider, model].every((name) => !['', 'unknown'].includes(name.trim().toLowerCase()));
}
