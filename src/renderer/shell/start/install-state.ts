import type { InstallProgress } from '../../../bridge/channels/install.ts';
import type { RunNotice, RunStage } from '../../../shared/engine/update.ts';

/** One of the installer's seven steps, or what the application does around them. */
type InstallStep = RunStage | number;

/** What the screen knows of a run. */
export interface InstallState {
  step: InstallStep;
  /** The installer's latest line. */
  line: string;
  notices: RunNotice[];
  log: string;
  /** Where in the log the installer's own output begins, which each of its records repeats whole. */
  outputAt?: number;
}

export const NOT_BEGUN: InstallState = { step: 'preparing', line: '', notices: [], log: '' };

export function installSteps(online: boolean): InstallStep[] {
  return ['preparing', ...(online ? ['downloading' as const] : []), 1, 2, 3, 4, 5, 6, 7, 'starting'];
}

export function withProgress(state: InstallState, { step, stage, notice, detail, log }: InstallProgress): InstallState {
  if (step === 0) {
    const notices = notice && !state.notices.includes(notice) ? [...state.notices, notice] : state.notices;
    return { ...state, ...(stage && { step: stage, line: '' }), notices, log: state.log + log };
  }
  const outputAt = state.outputAt ?? state.log.length;
  // The installer also writes a heading for each step; the row has one already.
  const line = /^==\s*\d+\/\d+/.test(detail) ? '' : detail;
  return { ...state, step: stage ?? step, line, outputAt, log: state.log.slice(0, outputAt) + log };
}
