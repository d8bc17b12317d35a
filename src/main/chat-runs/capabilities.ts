import { capabilityCacheKey, chatApiReadyProbe, getApiAuthHeaders, getApiUrl } from '../gateway/index.ts';
import { field, readSmallJson } from '../processes/index.ts';

const CAPABILITIES_CACHE_MS = 60_000;

/** What the engine behind the API says that it can do. */
export function createApiCapabilities() {
  const capabilitiesCache = new Map<string, { at: number; capabilities: unknown }>();

  /** Nothing when the engine doesn't say. With `fresh` it is asked in any case. */
  return async function getApiCapabilities(profile?: string, fresh = false): Promise<unknown> {
    try {
      const key = capabilityCacheKey(profile);
      const known = capabilitiesCache.get(key);
      if (!fresh && known && performance.now() - known.at < CAPABILITIES_CACHE_MS) return known.capabilities;
      if (!(await chatApiReadyProbe(profile))) return undefined; // the request carries the key
      const address = `${getApiUrl(profile)}/v1/runtime/capabilities`;
      const capabilities = await readSmallJson(fetch, address, getApiAuthHeaders(profile), (status) => status === 200);
      capabilitiesCache.set(key, { at: performance.now(), capabilities });
      return capabilities;
    } catch {
      return undefined; // an older engine, or none
    }
  };
}

export const boolFeature = (capabilities: unknown, name: string) =>
  field(field(capabilities, 'features'), name) === true;
