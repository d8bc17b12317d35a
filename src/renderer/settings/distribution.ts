import { createContext, useContext } from 'react';
import type { BuildCapabilities } from '../../bridge/channels/install.ts';

/** Which edition was built: cloud features show in "online" only. "unknown" until the installation was looked at. */
export const ArtifactDistributionContext = createContext<BuildCapabilities['distribution']>('unknown');

export function useArtifactDistribution() {
  return useContext(ArtifactDistributionContext);
}
