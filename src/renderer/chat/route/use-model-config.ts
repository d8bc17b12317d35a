import { useEffect, useMemo } from 'react';
import { useDiscoveredModels } from '../../providers/index.ts';
import { useStore } from '../../store.ts';
import { createModelConfig } from './model-config.ts';
import { groupModelsByProvider, mergeLiveOllamaCloudModels, OLLAMA_CLOUD_PROVIDER } from './model-groups.ts';

/** The profile's default route and the picker's choices. `canAdoptDefault` must not change identity. */
export function useModelConfig(profile: string | undefined, canAdoptDefault: () => boolean) {
  const source = useMemo(() => createModelConfig(profile, canAdoptDefault), [profile, canAdoptDefault]);
  useEffect(() => source.start(), [source]);
  const { config, settled, profileDefault, rows, listed, catalogStatus } = useStore(source);

  const live = useDiscoveredModels({ provider: OLLAMA_CLOUD_PROVIDER, profile });
  const liveIds = live.status === 'ok' ? live.models : undefined;
  const modelGroups = useMemo(() => groupModelsByProvider(mergeLiveOllamaCloudModels(rows, liveIds)), [rows, liveIds]);

  const { reload, refreshCatalog, readDefault, setProfileDefault } = source;
  return {
    config,
    settled,
    profileDefault,
    rows,
    listed,
    modelGroups,
    catalogStatus,
    reload,
    refreshCatalog,
    readDefault,
    setProfileDefault,
  };
}
