import { isBoxProviderName } from '../../shared/boxes/provider-name.ts';
import { isSameModelAndEndpoint, type ModelRoute } from '../../shared/models/model-route.ts';
import { fieldsOf, textOf } from '../../shared/record.ts';

const trimmed = (value: unknown) => textOf(value).trim();

/**
 * The route as a job stores it. Throws for one that a job would run differently: it can't hold an API mode. A box's model
 * goes without its address, which the engine reads from the box's row: a box may move.
 */
export function routeFields({ apiMode, ...route }: ModelRoute) {
  const provider = trimmed(route.provider);
  const model = trimmed(route.model);
  const base_url = isBoxProviderName(provider) ? '' : trimmed(route.baseUrl).replace(/\/+$/, '');
  if (apiMode && !trimmed(apiMode)) throw new Error('Scheduled task apiMode must not be whitespace-only.');
  if (apiMode && (base_url || /^custom(:|$)/.test(provider))) {
    throw new Error('This model requires an explicit apiMode, which scheduled tasks cannot safely store yet.');
  }
  if (!provider || !model) throw new Error('Scheduled tasks require a provider and model.');
  return { provider, model, base_url };
}

export function routeArgs(route?: ModelRoute): string[] {
  if (!route) return [];
  const { provider, model, base_url } = routeFields(route);
  return [`--provider=${provider}`, `--model=${model}`, ...(base_url ? [`--base-url=${base_url}`] : [])];
}

export function jobProvesRoute(job: unknown, route: ModelRoute): boolean {
  const stored = fieldsOf(job);
  const { provider, model, base_url: baseUrl } = routeFields(route);
  const found = { provider: trimmed(stored.provider), model: trimmed(stored.model), baseUrl: trimmed(stored.base_url) };
  return isSameModelAndEndpoint(found, { provider, model, baseUrl });
}
