/*
 * Reads the text that the engine's `cron` commands print. One function turns the output of a run
 * into an outcome, the other turns a printed list into raw records, which `jobsIn` makes into
 * jobs. `commandRoad` uses the first after each run and the second where the store can't be read
 * directly.
 */
import type { CronJob, CronResult } from '../../shared/engine/schedules.ts';
import { jobsIn } from './records.ts';

/** The command ends well whatever became of the run, so only its exact words count as success. */
export function classifyCronRunOutput(output: string): CronResult {
  // An empty line becomes an empty array, which `flatMap` drops. Trimming also takes off a
  // carriage return.
  const lines = output.split('\n').flatMap((line) => line.trim() || []);
  const says = (pattern: RegExp) => lines.some((line) => pattern.test(line));
  const not = (outcome: CronResult['outcome'], error: string) => ({ success: false, outcome, error });

  // Failure is looked for first, so output that reports both a failure and a success counts as
  // failed.
  if (says(/^Ran now:\s*failed\.?$/i)) return not('failed', 'Scheduled task execution failed (Ran now: failed).');
  if (lines.includes('It will run on the next scheduler tick.')) {
    return not('queued', 'Scheduled task was queued for the next scheduler tick; it did not run immediately.');
  }
  if (says(/\bexecution_skipped\b|^Ran now:\s*skipped\.?$/i)) {
    return not('skipped', 'Scheduled task was skipped and did not run.');
  }
  // All "Ran now:" lines are joined, so exactly one may exist and it must match to the full stop.
  // Two successes, or "Ran now: succeeded" without the stop, end as unconfirmed.
  if (lines.filter((line) => /^Ran now:/i.test(line)).join('\n') === 'Ran now: succeeded.') return { success: true };
  if (lines.length === 0) return not('unconfirmed', 'Scheduled task returned no confirmed execution result.');
  return not('unconfirmed', 'Scheduled task did not return a confirmed success result.');
}

/** What `cron list` prints: for each job a line with its id and state, and indented fields below it. */
export function parseCronListOutput(output: string): CronJob[] {
  const printed: { id: string; state: string; fields: Map<string, string> }[] = [];
  for (const line of output.split(/\r?\n/)) {
    // `a1 [active]` opens a job with the id `a1`. A line that doesn't match yields an empty array,
    // which leaves `id` undefined.
    const [, id, state = ''] = /^\s*([\w-]+)\s+\[(\w+)\]\s*$/.exec(line) ?? [];
    // The name ends at the first colon, so a URL in the value keeps its own.
    const [, name, value = ''] = /^\s{2,}([^:]+):(.*)$/.exec(line) ?? [];
    if (id) printed.push({ id, state: parseCronState(state), fields: new Map() });
    else if (name) printed.at(-1)?.fields.set(name.trim(), value.trim());
  }
  // A field that wasn't printed is handed on as undefined.
  return jobsIn(
    printed.map(({ id, state, fields }) => ({
      id,
      state,
      enabled: state !== 'paused',
      name: fields.get('Name'),
      schedule: fields.get('Schedule'),
      prompt: fields.get('Prompt'),
      next_run_at: fields.get('Next run'),
      ...parseLastRun(fields.get('Last run')),
      last_error: fields.get('Error'),
      last_delivery_error: fields.get('Delivery error'),
      provider: fields.get('Provider'),
      model: fields.get('Model'),
      base_url: fields.get('Base URL'),
      latest_execution: fields.get('Execution') && { summary: fields.get('Execution') },
      repeat: parseRepeat(fields.get('Repeat')),
      deliver: splitCsvish(fields.get('Deliver')),
      skills: splitCsvish(fields.get('Skills')),
      script: fields.get('Script'),
    })),
  );
}

/**
 * "Disabled" becomes "paused", the one state that makes a job not enabled.
 */
const parseCronState = (word: string) => word.toLowerCase().replace('disabled', 'paused');
const splitCsvish = (text = '') => text.split(',').flatMap((item) => item.trim() || []);

/**
 * The first word is the time and the rest is the status: "T1 error: timeout" gives "T1" and
 * "error: timeout". The time must therefore contain no space.
 */
function parseLastRun(text = '') {
  const [last_run_at, ...status] = text.split(/\s+/);
  return { last_run_at, last_status: status.join(' ') };
}

/** "3/10", or "3/∞" for a job without an end. */
function parseRepeat(text = '') {
  // Both parts stay text. Without a slash, `times` is undefined and so is the result.
  const [completed, times] = text.split('/');
  return times && { completed, times };
}
