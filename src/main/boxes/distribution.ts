import type { ArtifactCapabilities } from '../roots/index.ts';

export type Artifact = Pick<ArtifactCapabilities, 'distribution'>;

/** A build that can't say what it is speaks with no box. */
export function knowsBoxes({ distribution }: Artifact): boolean {
  return distribution === 'online' || distribution === 'offline';
}
