/*
 * Turns loosely typed engine data into the program's own jobs and delivery targets. A container of
 * the wrong shape throws, while single entries without the needed identity are dropped, so one bad
 * entry doesn't cost the whole list.
 */
import type { CronDeliveryTarget, CronJob } from '../../shared/engine/schedules.ts';
import { fieldsOf, isRecord, textOf } from '../../shared/record.ts';

/**
 * Empty text becomes null, so that a chain of ?? moves on to its next fallback.
 */
const text = (value: unknown) => textOf(value) || null;
/** Each engine has its own time value: a text, or the seconds or milliseconds since 1970. */
function moment(value: unknown): string | null {
  if (typeof value !== 'number') return text(value);
  // Below 1e11 a number counts as seconds: 1578297600 and 1578297600000 both give
  // 2020-01-06T08:00:00.000Z.
  const date = new Date(value < 1e11 ? value * 1000 : value);
  // toISOString throws on an invalid date, so a number out of range has to be caught first.
  return Number.isNaN(date.getTime()) ? null : date.toISOString();
}
/**
 * Takes one value or a list: "weixin" gives ["weixin"], null gives an empty list.
 */
const texts = (value: unknown) => [value || []].flat().map(String);

/** A job of the engine's store or API; nothing for one without an id. */
function normalizeJob(record: unknown): CronJob | undefined {
  const job = fieldsOf(record);
  if (!job.id) return undefined;
  // Only an explicit false disables a job; a missing field leaves it enabled.
  const enabled = job.enabled !== false;
  const deliver = texts(job.deliver);
  const { times, completed } = fieldsOf(job.repeat);
  // In the state below, being disabled outweighs "completed", and any unknown state counts as
  // active.
  return {
    id: String(job.id),
    name: text(job.name) ?? '(unnamed)',
    schedule: text(job.schedule_display) ?? text(fieldsOf(job.schedule).value) ?? text(job.schedule) ?? '?',
    prompt: text(job.prompt) ?? '',
    state: job.state === 'paused' || !enabled ? 'paused' : job.state === 'completed' ? 'completed' : 'active',
    enabled,
    next_run_at: moment(job.next_run_at),
    last_run_at: moment(job.last_run_at),
    last_status: text(job.last_status),
    last_error: text(job.last_error),
    last_delivery_error: text(job.last_delivery_error),
    provider: text(job.provider),
    model: text(job.model),
    base_url: text(job.base_url),
    provider_snapshot: job.provider_snapshot || null,
    model_snapshot: job.model_snapshot || null,
    latest_execution: isRecord(job.latest_execution) ? job.latest_execution : null,
    repeat: isRecord(job.repeat) ? { times: Number(times) || null, completed: Number(completed) || 0 } : null,
    deliver: deliver.length > 0 ? deliver : ['local'],
    skills: texts(job.skills || job.skill),
    script: text(job.script),
  };
}

/** From a list of jobs, or a record that holds one as `jobs`. */
export function jobsIn(content: unknown): CronJob[] {
  // A record without `jobs` is an empty list, but one whose `jobs` is a number throws below.
  const list = Array.isArray(content) ? content : (fieldsOf(content).jobs ?? []);
  if (!Array.isArray(list)) throw new Error('Invalid cron job list');
  return list.flatMap((job) => normalizeJob(job) ?? []);
}

export function targetsIn(reply: unknown): CronDeliveryTarget[] {
  const { targets } = fieldsOf(reply);
  // Unlike a job list, a reply without its list is an error, not an empty answer.
  if (!Array.isArray(targets)) throw new Error('Invalid cron delivery-target response');
  return targets
    .map(fieldsOf)
    .flatMap(({ id, name, home_target_set, home_env_var }) =>
      typeof id === 'string' && typeof name === 'string'
        ? { id, name, home_target_set: home_target_set === true, home_env_var: text(home_env_var) }
        : [],
    );
}
