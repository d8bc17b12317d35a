import { useEffect, useState } from 'react';
import type { RoutedServer } from '../../shared/models/model-change.ts';
import { isServerAddress } from './addresses.ts';

/**
 * Where in `.env` the key is kept that a server gets while none is typed: '' for elsewhere, null when it gets none, and
 * undefined until that is known, and while there is no server.
 */
export function useServerKey(profile: string, server?: RoutedServer): string | null | undefined {
  const { provider = '', baseUrl = '', formerUrl, movesServer } = server ?? {};
  const [found, setFound] = useState<string | null>();
  useEffect(() => {
    let isCurrent = true;
    const asked = isServerAddress(baseUrl)
      ? window.ostrelAPI.findServerKey({ provider, baseUrl, formerUrl, movesServer }, profile)
      : Promise.resolve(undefined);
    asked.then(
      (key) => isCurrent && setFound(key),
      () => {}, // The field stays empty, and the key as it is.
    );
    return () => {
      isCurrent = false;
    };
  }, [profile, provider, baseUrl, formerUrl, movesServer]);
  return found;
}
