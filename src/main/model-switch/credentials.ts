import { randomUUID } from 'node:crypto';
import { isSameEndpoint } from '../../shared/models/model-route.ts';
import { canonicalProviderBaseUrl } from '../../shared/models/providers.ts';
import { managedDefaultSelectionProof, managedRelayEnv, managedRouteProof, rawRelayEnv } from '../cloud/index.ts';
import { getApiServerKey, getModelConfig, saveApiServerKey, setModelConfig } from '../engine-files/index.ts';
import { queueGatewayStop, restartGateway, runningGatewayProfiles } from '../gateway/index.ts';
import { DEFAULT_MODELS } from '../model-library/index.ts';

/** Whether a value of `.env` opens a service, so that a process with the old one must not go on. */
export const isCredential = (key: string) => /_KEY$|_TOKEN$|^BROWSERBASE_PROJECT_ID$/.test(key);

/** A DeepSeek key of the user's own takes the default off the managed relay, and without one it goes back there. */
export function followDeepSeekKey(hasKey: boolean, profile: string): void {
  const { provider, model: saved, baseUrl, apiMode } = getModelConfig(profile);
  const [relay, vendor] = [rawRelayEnv(profile)?.newApiBaseUrl, canonicalProviderBaseUrl('deepseek')];
  if (!relay || !vendor) return;
  const route = { provider: 'deepseek', model: saved || DEFAULT_MODELS[0]?.model || '' };
  const isAt = (endpoint: string) => isSameEndpoint(baseUrl, endpoint);
  if (hasKey) {
    if (provider === 'deepseek' && isAt(relay)) setModelConfig({ ...route, baseUrl: vendor }, profile);
    return;
  }
  // Asked without an address: the vendor's own counts as the user's choice, and would keep the route there keyless.
  const isKeyless = ['deepseek', 'auto'].includes(provider) && (isAt('') || isAt(vendor));
  if (!isKeyless || !managedRelayEnv(profile, { ...route, baseUrl: '' })) return;
  // With its proof, or the catalog could never move it on.
  const proof = managedRouteProof(profile, { ...route, baseUrl: '' }, relay);
  const managedDefaultProof = proof && managedDefaultSelectionProof(proof, apiMode);
  setModelConfig({ ...route, baseUrl: relay, managedDefaultProof }, profile);
}

/** True when a new gateway answers. Else it is stopped rather than left open to the old key. */
const restartOrStop = async (profile: string) =>
  (await restartGateway(profile)) || ((await queueGatewayStop(profile)) && false);

/**
 * Restarts every running gateway whose key the write changes: a profile without its own has the default profile's.
 * False when one of them didn't come back.
 */
export async function changeApiServerKey(write: () => void): Promise<boolean> {
  const running = (await runningGatewayProfiles()).map((profile) => ({ profile, key: getApiServerKey(profile) }));
  write();
  const stale = running.filter(({ profile, key }) => getApiServerKey(profile) !== key);
  return (await Promise.all(stale.map(({ profile }) => restartOrStop(profile)))).every(Boolean);
}

export async function generateApiServerKey(profile: string): Promise<{ key: string }> {
  const key = `desk-${randomUUID()}`;
  const isInForce = await changeApiServerKey(() => {
    for (const name of new Set([profile, 'default'])) saveApiServerKey(key, name);
  });
  if (!isInForce) throw new Error('gateway-key-runtime-not-converged');
  return { key };
}
