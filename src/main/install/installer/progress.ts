import type { InstallProgress } from '../../../bridge/channels/install.ts';
import type { RunStage } from '../../../shared/engine/update.ts';

const STEPS = 7;
const MOST_LOG = 262_144;
const MOST_DETAIL = 120;
/** Each record carries the whole log: one for every line of a package manager would choke the window. */
const PAUSE_MS = 50;

/** The installer's banners, and what each begins. */
const STAGE_MARKERS: readonly [pattern: RegExp, step: number, title: string][] = [
  [/^== 1\/7 /, 1, 'Checking this computer'],
  [/^== 2\/7 /, 2, 'Looking at the payload'],
  [/^== 3\/7 /, 3, 'Copying and checking the engine'],
  [/^== 4\/7 /, 4, 'Preparing Python'],
  [/^== 5\/7 /, 5, 'Trying the engine'],
  [/^== 6\/7 /, 6, 'Putting it in place'],
  [/^== 7\/7 /, 7, 'Cleaning up'],
];

/** Turns the installer's redacted lines into progress. Steps never go back; `onStep` hears of each new one. */
export function createInstallProgress(
  onProgress: (progress: InstallProgress) => void,
  onStep: (step: number) => void,
  /** What goes on until the installer's first banner. */
  before?: RunStage,
) {
  let [step, title, detail, log] = [1, 'Starting installation...', '', ''];
  let stage = before;
  let waiting: NodeJS.Timeout | undefined;

  function tell(): void {
    clearTimeout(waiting);
    waiting = undefined;
    if (log.length > MOST_LOG) log = `[earlier installer output omitted]\n${log.slice(-MOST_LOG)}`;
    onProgress({ step, totalSteps: STEPS, title, detail, log, ...(stage && { stage }) });
  }

  return {
    take(line: string): void {
      const first = log === '';
      log += line;
      detail = line.trim().slice(0, MOST_DETAIL);
      const marker = STAGE_MARKERS.find(([pattern]) => pattern.test(line));
      const advanced = marker !== undefined && marker[1] > step;
      if (marker && marker[1] >= step) [, step, title] = marker;
      if (marker) stage = undefined;
      if (advanced) onStep(step);
      if (first || marker) tell();
      else waiting ??= setTimeout(tell, PAUSE_MS);
    },
    /** Tells at once what still waits to be told. */
    flush(): void {
      if (waiting) tell();
    },
  };
}
