import { useEffect, useState } from 'react';
import { CHANGED_MEANWHILE } from '../../shared/engine/memory.ts';
import { useI18n } from '../i18n/index.ts';
import { refusalOf } from '../refusal.ts';

const SAVED_MARK_MS = 2000;

/** One write at a time, and what became of the last. `write` answers false, or rejects, when nothing was written. */
export function useSaving(afterwards: () => Promise<void>) {
  const { t } = useI18n();
  const [state, setState] = useState<{ busy?: string; saved?: string; error?: string; conflict?: boolean }>({});
  useEffect(() => {
    if (!state.saved) return;
    const timer = setTimeout(() => setState({}), SAVED_MARK_MS);
    return () => clearTimeout(timer);
  }, [state]);

  async function save(what: string, write: () => Promise<boolean>, failedKey = 'memory.saveFailed'): Promise<boolean> {
    setState({ busy: what });
    const refusal = await write().then((written) => (written ? undefined : ''), refusalOf);
    await afterwards(); // also after a failure: somebody else's change may be the reason
    const conflict = refusal === CHANGED_MEANWHILE;
    const error = conflict ? t('memory.changedMeanwhile') : refusal || t(failedKey);
    setState(refusal === undefined ? { saved: what } : { error, conflict });
    return refusal === undefined;
  }

  return { ...state, save };
}
