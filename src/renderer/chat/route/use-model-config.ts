import { useCallback, useEffect, useRef, useState } from 'react';
import type { Events } from '../../../bridge/index.ts';
import type { ModelConfig } from '../../../shared/models/model-route.ts';
import { all } from '../subscriptions.ts';

type LibraryChange = Events['model-library-changed'][0];

const UNREAD: ModelConfig = { provider: 'auto', model: '', baseUrl: '' };

/**
 * The profile's model route as this chat uses it. A new default elsewhere reaches only chats that nobody has used yet:
 * `canAdoptDefault` says whether this is one. It must not change identity.
 */
export function useModelConfig(
  profile: string | undefined,
  canAdoptDefault: () => boolean,
): { config: ModelConfig; reload(): Promise<void> } {
  const [config, setConfig] = useState(UNREAD);
  const latest = useRef(UNREAD);
  const reads = useRef(0);

  const reload = useCallback(async () => {
    const read = ++reads.current;
    try {
      const answer = await window.ostrelAPI.getModelConfig(profile);
      if (read !== reads.current) return;
      latest.current = answer;
      setConfig(answer);
    } catch {
      // Keeps the route as it was: a chat must not lose its model to one failed read.
    }
  }, [profile]);

  useEffect(() => {
    void reload();
    const adopt = (change: LibraryChange) => {
      if (concerns(change, profile ?? 'default', latest.current) && canAdoptDefault()) void reload();
    };
    const { onConnectionConfigChanged, onModelLibraryChanged } = window.ostrelAPI;
    const off = all(onConnectionConfigChanged(reload), onModelLibraryChanged(adopt));
    return () => {
      reads.current += 1;
      off();
    };
  }, [reload, profile, canAdoptDefault]);

  return { config, reload };
}

/** The first default of a profile counts only where no route is known yet. */
function concerns(change: LibraryChange, profile: string, { provider, model, baseUrl }: ModelConfig): boolean {
  if (change?.defaultProfile === profile) return true;
  const isUnset = !model && !baseUrl && ['', 'auto'].includes(provider);
  return change?.initialDefaultProfile === profile && isUnset;
}
