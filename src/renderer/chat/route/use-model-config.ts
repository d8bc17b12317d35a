import { useEffect, useMemo } from 'react';
import { useDiscoveredModels } from '../../providers/index.ts';
import { useStore } from '../../store.ts';
import { usePolling } from '../../use-polling.ts';
import { onWindowEvent } from '../../window-events.ts';
import { createModelConfig } from './model-config.ts';
import { groupModelsByProvider, mergeLiveOllamaCloudModels, OLLAMA_CLOUD_PROVIDER } from './model-groups.ts';

const ASK_AGAIN_MS = 5000;

/** The profile's default route and the picker's choices. `canAdoptDefault` must not change identity. */
export function useModelConfig(profile: string | undefined, canAdoptDefault: () => boolean) {
  const source = useMemo(() => createModelConfig(profile, canAdoptDefault), [profile, canAdoptDefault]);
  useEffect(() => source.start(), [source]);
  const { config, settled, profileDefault, rows, listed, missing, catalogStatus } = useStore(source);
  const unread = missing.length > 0;
  usePolling(source.readMissing, ASK_AGAIN_MS, unread, (news) => onWindowEvent('engine-line-back', () => news()));

  const live = useDiscoveredModels({ provider: OLLAMA_CLOUD_PROVIDER, profile });
  const liveIds = live.status === 'ok' ? live.models : undefined;
  const modelGroups = useMemo(() => groupModelsByProvider(mergeLiveOllamaCloudModels(rows, liveIds)), [rows, liveIds]);

  const { reload, refreshCatalog, readDefault, followDefault, setProfileDefault } = source;
  return {
    config,
    settled,
    profileDefault,
    rows,
    /** False when the rows couldn't be read; undefined until that is known. */
    listed: listed || (unread ? false : undefined),
    modelGroups,
    catalogStatus,
    reload,
    refreshCatalog,
    readDefault,
    followDefault,
    setProfileDefault,
  };
}
