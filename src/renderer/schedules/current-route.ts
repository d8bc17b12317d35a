import { isBoxProviderName } from '../../shared/boxes/provider-name.ts';
import type { ConnectionMode } from '../../shared/engine/connection.ts';
import type { ModelRoute } from '../../shared/models/model-route.ts';

/** The profile's default model as a job is pinned to it; nothing while it has none. */
export async function currentRoute(profile: string, mode?: ConnectionMode): Promise<ModelRoute | undefined> {
  const { provider, model, baseUrl, apiMode } = await window.ostrelAPI.getModelConfig(profile);
  if (!provider.trim() || !model.trim()) return undefined;
  // An engine elsewhere names its mode also where nobody chose one; this is the one that a job gets without asking.
  const isUsual = mode !== undefined && mode !== 'local' && apiMode === 'chat_completions';
  const address = isBoxProviderName(provider) ? '' : (baseUrl ?? ''); // Jobs find a box's address by its name.
  return { provider, model, baseUrl: address, ...(typeof apiMode === 'string' && !isUsual && { apiMode }) };
}
