/*
 * Decides whether a route may become a profile's default without the user's choice. It only reads,
 * so a caller that waits has to ask again right before its write.
 */
import type { CheckedRoute } from '../../shared/models/model-route.ts';
import { getModelConfig, readConfigDocument } from '../engine-files/index.ts';
import { isRemoteMode } from '../engine-state/index.ts';
import { validateModelRouteBaseUrl } from '../models/index.ts';
import { getArtifactCapabilities } from '../roots/index.ts';

function hasNoModelSelection(profile: string): boolean {
  const { provider, model, baseUrl } = getModelConfig(profile);
  // ' Auto ' without model and address still counts as no selection; an address alone already
  // counts as one.
  return !model.trim() && !baseUrl.trim() && ['', 'auto'].includes(provider.trim().toLowerCase());
}

/** Whether the route may become the default without being chosen: only in an offline installation that has none. */
export function mayBeFirstDefault({ provider, model, baseUrl }: CheckedRoute, profile: string): boolean {
  // The validator answers null when it has no objection.
  return (
    getArtifactCapabilities().distribution === 'offline' &&
    !isRemoteMode() &&
    model.trim() !== '' &&
    validateModelRouteBaseUrl(provider, baseUrl, readConfigDocument(profile)) === null &&
    hasNoModelSelection(profile)
  );
}
