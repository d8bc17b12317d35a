/** The models that a provider offers at an endpoint. */
export interface ProviderModelDiscovery {
  models: string[];
  status: 'ok' | 'no-key' | 'key-refused' | 'error' | 'unsupported';
  /** Answered from a listing of the last five minutes. */
  cached: boolean;
  freeModels?: string[];
  /** With the status "error": nothing is listed at the address, which is a bare host. */
  lacksPath?: boolean;
}

/** "cached" and "none" mean that no new catalogue could be had. */
export type CatalogRefreshStatus = 'fresh' | 'cached' | 'none' | 'unavailable';

export interface CatalogRefreshResult {
  profile: string | undefined;
  status: CatalogRefreshStatus;
}
