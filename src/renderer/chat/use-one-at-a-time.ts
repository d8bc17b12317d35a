import { useState } from 'react';
import { whileBusy } from '../../shared/while-busy.ts';

/**
 * Whether something is under way, and a way to begin it. What is asked meanwhile is dropped: a double click counts once.
 * Its buttons are `aria-disabled` meanwhile, since `disabled` would take the focus from the one that was pressed.
 */
export function useOneAtATime(): [busy: boolean, run: (work: () => Promise<unknown>) => void] {
  const [busy, setBusy] = useState(false);
  async function run(work: () => Promise<unknown>) {
    if (busy) return;
    await whileBusy(setBusy, work);
  }
  return [busy, run];
}
