import { useEffect, useState } from 'react';
import type { ProviderModelDiscovery } from '../../shared/models/model-discovery.ts';

const QUIET_MS = 400;

export interface DiscoveryQuery {
  provider: string;
  baseUrl?: string;
  /** As typed. Without one the profile's key is used, if it belongs to the address. */
  apiKey?: string;
  profile?: string;
  enabled?: boolean;
  /** Any change of it asks again. */
  refreshToken?: unknown;
}

export interface DiscoveredModels extends Omit<ProviderModelDiscovery, 'status'> {
  freeModels: string[];
  status: ProviderModelDiscovery['status'] | 'idle' | 'loading';
}

interface Discovery extends DiscoveredModels {
  /** The user has done with the address: a key that was typed before it is meant for it. */
  settle(): void;
}

const IDLE: DiscoveredModels = { models: [], freeModels: [], cached: false, status: 'idle' };

/** The models that a provider offers, asked for once the user has stopped typing. */
export function useDiscoveredModels(query: DiscoveryQuery): Discovery {
  const { provider, baseUrl, profile, enabled = true, refreshToken } = query;
  const [found, setFound] = useState(IDLE);
  // A typed key lists models only at the address for which it was typed, never at one that is half typed after it.
  const server = `${provider} ${baseUrl}`;
  const [typed, setTyped] = useState({ server, key: query.apiKey });
  const settle = () => setTyped({ server, key: query.apiKey });
  if (typed.key !== query.apiKey) settle();
  const apiKey = (typed.server === server && typed.key) || undefined;

  // biome-ignore lint/correctness/useExhaustiveDependencies: the token is there to ask again.
  useEffect(() => {
    if (!enabled || !provider) return setFound(IDLE);
    let live = true;
    setFound({ ...IDLE, status: 'loading' });
    const timer = setTimeout(async () => {
      const answer = await window.ostrelAPI
        .discoverProviderModels(provider, baseUrl, apiKey, profile)
        .catch(() => undefined);
      if (live) setFound(answer ? { ...answer, freeModels: answer.freeModels ?? [] } : { ...IDLE, status: 'error' });
    }, QUIET_MS);
    return () => {
      live = false;
      clearTimeout(timer);
    };
  }, [provider, baseUrl, apiKey, profile, enabled, refreshToken]);

  return { ...found, settle };
}
