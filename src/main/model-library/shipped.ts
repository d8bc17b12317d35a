import { randomUUID } from 'node:crypto';
import { DEEPSEEK_MODEL } from '../../shared/models/managed-default.ts';
import {
  isSameModelAndEndpoint,
  type ModelRoute,
  normalizedModelRouteIdentity,
} from '../../shared/models/model-route.ts';
import type { SavedModel } from '../../shared/models/saved-model.ts';
import { getArtifactCapabilities } from '../roots/index.ts';

/** The first one is what a new installation begins with. */
export const DEFAULT_MODELS = [
  { name: 'DeepSeek V4 Flash Vision', model: DEEPSEEK_MODEL, supportsVision: true },
  { name: 'DeepSeek V4 Flash', model: 'deepseek-v4-flash', supportsVision: false },
  { name: 'DeepSeek V4 Pro', model: 'deepseek-v4-pro', supportsVision: false },
].map((row) => ({ ...row, provider: 'deepseek', baseUrl: '' }));

/** The models that ship with the application, as new rows; none in a build without the cloud. */
export function shippedRows(relayEndpoint: string): SavedModel[] {
  if (getArtifactCapabilities().distribution !== 'online') return [];
  const managedEndpoint = relayEndpoint.trim().replace(/\/+$/, '');
  return DEFAULT_MODELS.map((row) => ({
    id: randomUUID(),
    ...row,
    ...(managedEndpoint && { managedEndpoint }),
    createdAt: Date.now(),
  }));
}

/** Two routes with the same text lead to the same model at the same endpoint. */
export const routeIdentity = ({ provider, model, baseUrl }: ModelRoute): string =>
  JSON.stringify(normalizedModelRouteIdentity({ provider, model, baseUrl }));

/** A row that names an API mode, even an empty one, is the user's own. */
export function matchesShippedModelRoute(row: SavedModel, shipped: ModelRoute): boolean {
  return row.apiMode === undefined && isSameModelAndEndpoint(row, shipped);
}
