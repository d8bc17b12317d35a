import { enginePlace } from '../engine-state/index.ts';
import { capabilityCacheKey, chatApiReadyProbe } from '../gateway/index.ts';
import { readSmallJson } from '../processes/index.ts';
import { reachApi } from './api.ts';

const CAPABILITIES_CACHE_MS = 60_000;

/** What the engine behind the API says that it can do. */
export function createApiCapabilities() {
  const capabilitiesCache = new Map<string, { at: number; capabilities: unknown }>();

  /** Nothing when the engine doesn't say. With `fresh` it is asked in any case. */
  return async function getApiCapabilities(profile?: string, fresh = false): Promise<unknown> {
    try {
      const { url, headers } = await reachApi(profile);
      const key = capabilityCacheKey(url, headers);
      const known = capabilitiesCache.get(key);
      if (!fresh && known && performance.now() - known.at < CAPABILITIES_CACHE_MS) return known.capabilities;
      // The request carries the key. Over SSH the gateway was proved as it was reached.
      if (enginePlace() !== 'ssh' && !(await chatApiReadyProbe(profile))) return undefined;
      const address = `${url}/v1/runtime/capabilities`;
      const capabilities = await readSmallJson(fetch, address, headers, (status) => status === 200);
      capabilitiesCache.set(key, { at: performance.now(), capabilities });
      return capabilities;
    } catch {
      return undefined; // an older engine, or none
    }
  };
}
