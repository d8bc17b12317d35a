import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { removeWhenFree, textWhenFree } from '../../../platform/files/index.ts';
import { DEEPSEEK_MODEL } from '../../../shared/models/managed-default.ts';
import type { ModelRoute } from '../../../shared/models/model-route.ts';
import { canonicalProviderBaseUrl } from '../../../shared/models/providers.ts';
import { getModelConfig, setModelConfig } from '../../engine-files/index.ts';
import { resolveLibraryModelEntry } from '../../model-library/index.ts';
import { enginePaths } from '../../profile-paths/index.ts';
import { replaceFile } from '../../roots/index.ts';
import { knownDefaultRoute, makeDefault } from '../default-model/choice.ts';
import { isCatalogDefaultPending } from '../default-model/state.ts';
import { normalizeBaseUrl, rawRelayEnv } from '../endpoints.ts';
import { announceModelsChange } from '../models-change.ts';
import { hasPersonalDeepseekKey } from '../personal-key.ts';
import { relayFlagIsOff } from '../relay.ts';
import { managedRelayEnv, modelRouteUsesManagedRelay } from '../route-decision.ts';
import { hasValidManagedDefaultSelection, managedDefaultSelectionProof, managedRouteProof } from '../route-proof.ts';

/** Names the route that the application, not the user, took off the relay. */
const movedFile = (profile: string) => join(enginePaths.OSTREL_HOME, `relay-moved-${encodeURIComponent(profile)}.json`);
const describe = ({ provider, model, baseUrl }: ModelRoute, wasProved: boolean) =>
  JSON.stringify([provider, model, normalizeBaseUrl(baseUrl), wasProved]);

/**
 * Keeps the profile's route in line with the relay's flag and with a key of the user's own; true when it was moved.
 * Nothing waits between reading and writing, so a choice of the user's can't come between them.
 */
export function alignRoute(profile: string): boolean {
  const relay = rawRelayEnv(profile)?.newApiBaseUrl;
  if (!relay || isCatalogDefaultPending(profile)) return false;
  const route = getModelConfig(profile);
  const isUnset = route.provider === '' || route.provider === 'auto';
  const provider = isUnset ? 'deepseek' : route.provider;
  const model = (!isUnset && route.model) || (provider === 'deepseek' ? DEEPSEEK_MODEL : '');
  const onRelay = normalizeBaseUrl(route.baseUrl) === normalizeBaseUrl(relay);
  const hasOwnKey = provider === 'deepseek' && hasPersonalDeepseekKey(profile);

  function moveTo(baseUrl: string, managedDefaultProof?: string): void {
    // Another model must not inherit the vision flag of the one before.
    const supportsVision =
      model === route.model ? undefined : (resolveLibraryModelEntry(provider, model, '')?.supportsVision ?? null);
    setModelConfig({ provider, model, baseUrl, supportsVision, managedDefaultProof }, profile);
    announceModelsChange({ defaultProfile: profile });
  }

  if (relayFlagIsOff() || hasOwnKey) {
    const baseUrl = canonicalProviderBaseUrl(provider);
    // A managed default that was chosen here gets the relay's token, whatever keys there are.
    const isProved = hasValidManagedDefaultSelection(profile);
    if (!onRelay || !baseUrl || (!relayFlagIsOff() && isProved)) return false;
    replaceFile(movedFile(profile), describe({ provider, model, baseUrl }, isProved));
    moveTo(baseUrl);
    return true;
  }

  const noted = existsSync(movedFile(profile)) && textWhenFree(movedFile(profile));
  const wasProved = noted === describe(route, true);
  const wasMoved = wasProved || noted === describe(route, false);
  const isIncomplete = !onRelay || route.provider !== provider || route.model !== model;
  const moves = wasMoved || (provider === 'deepseek' && isIncomplete && managedRelayEnv(profile) !== null);
  // It comes back as what it was, or the catalog could never move it on.
  const proof = wasProved && managedRouteProof(profile, undefined, relay);
  const first = moves && isUnset ? knownDefaultRoute(profile) : undefined;
  if (first) makeDefault(first, profile);
  else if (moves) moveTo(relay, proof ? managedDefaultSelectionProof(proof, route.apiMode) : undefined);
  removeWhenFree(movedFile(profile));
  return moves;
}

/** The same where nobody can mend a file that can't be read or written: the profile goes on with the route it has. */
export function alignRouteIfPossible(profile: string, mayChoose = true): boolean {
  try {
    return (mayChoose || getModelConfig(profile).baseUrl !== '') && alignRoute(profile);
  } catch (error) {
    console.warn('[relay] the route was not aligned:', (error as Error).message);
    return false;
  }
}

/** For an agent that nobody has just opened: its model is taken off the relay, or back, but none is chosen for it. */
export const realignRoute = (profile: string): boolean => alignRouteIfPossible(profile, false);

/** Before an engine starts: it must not find a key of the user's own beside the relay's address. Never throws. */
export function leaveRelayIfDue(profile: string): void {
  try {
    const isDue = rawRelayEnv(profile) && (relayFlagIsOff() || hasPersonalDeepseekKey(profile));
    if (isDue && modelRouteUsesManagedRelay(profile) && getModelConfig(profile).baseUrl) alignRoute(profile);
  } catch (error) {
    console.warn('[relay] the route was not aligned:', (error as Error).message);
  }
}
