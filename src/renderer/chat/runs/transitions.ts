import { type ChatRun, isScratchRun, mintRun, patchRun } from './run.ts';

interface RunTransition {
  activeRunId: string;
  runs: readonly ChatRun[];
}

/** The tabs after the user picked a profile. Runs must come with fresh `draftOccupied`. */
export function selectProfileRunTransition(
  runs: readonly ChatRun[],
  activeRunId: string,
  profile: string,
): RunTransition {
  const active = runs.find((run) => run.runId === activeRunId);
  if (!active || active.profile === profile) return { activeRunId, runs };
  if (isScratchRun(active)) return { activeRunId, runs: patchRun(runs, activeRunId, { profile }) };
  const blank = runs.find((run) => run.profile === profile && isScratchRun(run));
  if (blank) return { activeRunId: blank.runId, runs };
  const minted = mintRun(profile);
  return { activeRunId: minted.runId, runs: [...runs, minted] };
}

/** The tabs with a stored conversation opened: in place of a blank active tab of its profile, else as the last tab. */
export function openSessionRunTransition(
  runs: readonly ChatRun[],
  activeRunId: string,
  opened: ChatRun,
): RunTransition {
  const active = runs.findIndex((run) => run.runId === activeRunId);
  const run = runs[active];
  const replaces = run !== undefined && run.profile === opened.profile && isScratchRun(run);
  return { activeRunId: opened.runId, runs: replaces ? runs.with(active, opened) : [...runs, opened] };
}
