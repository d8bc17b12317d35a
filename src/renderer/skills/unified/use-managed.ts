import { useCallback, useEffect, useState } from 'react';
import { type ManagedSkillView, managedSkillView } from '../../../shared/boxes/managed-skill-view.ts';
import { whileBusy } from '../../../shared/while-busy.ts';
import { useLatest } from '../../use-latest.ts';

const POLL_MS = 500;
const noManaged: ManagedSkillView = { state: 'none', rows: [] };

async function readView(profile: string): Promise<ManagedSkillView> {
  try {
    const status = await window.ostrelAPI.getIntranetStatus();
    // Where boxes are switched off, nothing will ever confirm a list.
    return status.phase === 'disabled' ? noManaged : managedSkillView(status, profile);
  } catch {
    // The page says so, and the next reading tries again.
    return { state: 'failed', rows: [] };
  }
}

/** The skills that a box shares with the profile, followed while the page is there. */
export function useManaged(profile: string): [ManagedSkillView, read: () => Promise<void>] {
  const [view, setView] = useState<ManagedSkillView>({ state: 'pending', rows: [] });
  const begin = useLatest();

  const read = useCallback(async () => {
    const isNewest = begin();
    const next = await readView(profile);
    // The same view again draws nothing.
    if (isNewest()) setView((before) => (JSON.stringify(before) === JSON.stringify(next) ? before : next));
  }, [profile, begin]);

  useEffect(() => {
    let isReading = false;
    const mark = (busy: boolean) => {
      isReading = busy;
    };
    async function tick(): Promise<void> {
      if (!isReading) await whileBusy(mark, read);
    }
    void tick();
    const timer = setInterval(tick, POLL_MS);
    return () => clearInterval(timer);
  }, [read]);

  return [view, read];
}
