import { isSameModelAndEndpoint, type ModelRoute } from '../models/model-route.ts';

/** Whether the route leads to this model of a box. The engine puts "custom:" before the name of a box's provider. */
export function leadsToBoxModel(route: ModelRoute, model: ModelRoute): boolean {
  return isSameModelAndEndpoint({ ...route, provider: route.provider.replace(/^custom:/, '') }, model);
}
