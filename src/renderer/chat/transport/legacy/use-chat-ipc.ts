import { useEffect } from 'react';
import { useStore } from '../../../store.ts';
import type { LegacyRoad, LegacyView } from './road.ts';

/** Lets a page hear the legacy road's events for as long as it is mounted, and gives what that road is at. */
export function useChatIPC(road: LegacyRoad): LegacyView {
  useEffect(() => road.listen(), [road]);
  return useStore(road.view);
}
