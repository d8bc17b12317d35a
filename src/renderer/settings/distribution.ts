import { createContext, useContext } from 'react';

/** Which edition was built: cloud features show in "online" only. "unknown" until the installation was looked at. */
export const ArtifactDistributionContext = createContext<'online' | 'offline' | 'unknown'>('unknown');

export function useArtifactDistribution() {
  return useContext(ArtifactDistributionContext);
}
