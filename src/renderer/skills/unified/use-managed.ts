import { useState } from 'react';
import { type ManagedSkillView, managedSkillView } from '../../../shared/boxes/managed-skill-view.ts';
import type { BoxStatus } from '../../../shared/boxes/status.ts';
import { readBoxStatus, useBoxPolling } from '../../use-box-polling.ts';

const POLL_MS = 500;

function viewOf(status: BoxStatus | undefined, profile: string): ManagedSkillView {
  if (!status) return { state: 'failed', rows: [] }; // The page says so, and the next reading tries again.
  // Where boxes are switched off, nothing will ever confirm a list.
  return status.phase === 'disabled' ? { state: 'none', rows: [] } : managedSkillView(status, profile);
}

/** The skills that a box shares with the profile, followed while the page is there. */
export function useManaged(profile: string): [ManagedSkillView, read: () => Promise<void>] {
  const [view, setView] = useState<ManagedSkillView>({ state: 'pending', rows: [] });
  function take(status: BoxStatus | undefined): void {
    const next = viewOf(status, profile);
    // The same view again draws nothing.
    setView((before) => (JSON.stringify(before) === JSON.stringify(next) ? before : next));
  }
  useBoxPolling(take, POLL_MS, true, profile);
  return [view, () => readBoxStatus(profile).then(take)];
}
