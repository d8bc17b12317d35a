import { readItem, writeItem } from '../storage.ts';

const versionCacheStorageKey = (cacheKey: string) => `ostrel-version-cache:${cacheKey}`;

/** The engine's version as it was last heard, to be shown until the engine has answered. */
export const getCachedVersion = (cacheKey: string) => readItem(versionCacheStorageKey(cacheKey));

export const setCachedVersion = (cacheKey: string, version: string) =>
  void writeItem(versionCacheStorageKey(cacheKey), version);
