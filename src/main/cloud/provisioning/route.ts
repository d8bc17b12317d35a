import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { DEEPSEEK_MODEL } from '../../../shared/models/managed-default.ts';
import { canonicalProviderBaseUrl } from '../../../shared/models/providers.ts';
import { enginePaths, getModelConfig, readEnv, setModelConfig } from '../../engine-files/index.ts';
import { replaceFile } from '../../roots/index.ts';
import { normalizeBaseUrl, rawRelayEnv } from '../endpoints.ts';
import { relayFlagIsOff } from '../relay.ts';
import { managedRelayEnv } from '../route-decision.ts';
import { hasValidManagedDefaultSelection } from '../route-proof.ts';

type Route = { provider: string; model: string; baseUrl: string };

/** Names the route that the application, not the user, took off the relay. */
const movedFile = (profile: string) => join(enginePaths.OSTREL_HOME, `relay-moved-${encodeURIComponent(profile)}.json`);
const describe = ({ provider, model, baseUrl }: Route) => JSON.stringify([provider, model, normalizeBaseUrl(baseUrl)]);

/**
 * Keeps the profile's route in line with the relay's flag and with a key of the user's own; true when it was moved.
 * Nothing waits between reading and writing, so a choice of the user's can't come between them.
 */
export function alignRoute(profile: string): boolean {
  const relay = rawRelayEnv(profile)?.newApiBaseUrl;
  if (!relay) return false;
  const route = getModelConfig(profile);
  const isUnset = route.provider === '' || route.provider === 'auto';
  const provider = isUnset ? 'deepseek' : route.provider;
  const model = (!isUnset && route.model) || (provider === 'deepseek' ? DEEPSEEK_MODEL : '');
  const onRelay = normalizeBaseUrl(route.baseUrl) === normalizeBaseUrl(relay);
  const hasOwnKey = provider === 'deepseek' && !!readEnv(profile).DEEPSEEK_API_KEY?.trim();

  if (relayFlagIsOff() || hasOwnKey) {
    const baseUrl = canonicalProviderBaseUrl(provider);
    // A managed default that was chosen here gets the relay's token, whatever keys there are.
    if (!onRelay || !baseUrl || (!relayFlagIsOff() && hasValidManagedDefaultSelection(profile))) return false;
    replaceFile(movedFile(profile), describe({ provider, model, baseUrl }));
    setModelConfig({ provider, model, baseUrl }, profile);
    return true;
  }

  const wasMoved = existsSync(movedFile(profile)) && readFileSync(movedFile(profile), 'utf8') === describe(route);
  const isIncomplete = !onRelay || route.provider !== provider || route.model !== model;
  const moves = wasMoved || (provider === 'deepseek' && isIncomplete && managedRelayEnv(profile) !== null);
  if (moves) setModelConfig({ provider, model, baseUrl: relay }, profile);
  rmSync(movedFile(profile), { force: true });
  return moves;
}
