import type { ConfigFixResult, ConfigHealthIssue, ConfigHealthReport } from '../../shared/engine/config-health.ts';
import { createLatest } from '../latest.ts';
import { plainly, refusalOf } from '../refusal.ts';
import { createStore } from '../store.ts';
import { raise } from '../window-events.ts';
import { bindRequestedReport } from './reports.ts';

type Phase = 'load' | 'rerun' | 'fix' | 'readback';

interface HealthState {
  /** The last one that was read; it stays when a later read fails. */
  report?: ConfigHealthReport;
  loading: boolean;
  failure?: { phase: Phase; detail: string };
  /** The code of the finding that is being mended. */
  fixing?: string;
  results: Partial<Record<string, ConfigFixResult>>;
}

export type HealthPage = ReturnType<typeof createHealthPage>;

/** The findings of one profile, and their mending. Only the latest read counts, and one fix runs at a time. */
export function createHealthPage(profile: string) {
  const api = window.ostrelAPI;
  const { get, subscribe, set } = createStore<HealthState>({ loading: true, results: {} });
  const change = (changes: Partial<HealthState>) => set({ ...get(), ...changes });
  const reads = createLatest();

  /** True when its report is the one that is shown now. */
  async function read(phase: Exclude<Phase, 'fix'>): Promise<boolean> {
    const isNewest = reads.begin();
    const fresh = phase !== 'load';
    change({ loading: true, failure: undefined });
    try {
      const reply = await (fresh ? api.rerunConfigHealth(profile) : api.getConfigHealth(profile));
      if (!isNewest()) return false;
      const report = bindRequestedReport(reply, profile, get().report);
      change({ report, loading: false, ...(fresh && { results: {} }) });
      raise('ostrel-config-health-updated', report);
      return true;
    } catch (failure) {
      if (isNewest()) change({ loading: false, failure: { phase, detail: refusalOf(failure) } });
      return false;
    }
  }

  async function fix({ code, context }: ConfigHealthIssue): Promise<void> {
    if (get().fixing) return;
    change({ fixing: code, failure: undefined });
    try {
      const result = await api.autofixConfigIssue(code, profile, context);
      // A success is told only once a new audit has seen the files.
      if (!result.ok || (await read('readback'))) change({ results: { ...get().results, [code]: result } });
    } catch (failure) {
      change({ failure: { phase: 'fix', detail: plainly(refusalOf(failure)) } });
    }
    change({ fixing: undefined });
  }

  return { get, subscribe, read, fix };
}
