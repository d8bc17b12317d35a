/*
 * Takes overdue jobs through both halves of their handling: paused in the bytes of a store, then
 * resumed by a fake engine that rewrites the store in a test home. Unreadable stores must come
 * back unchanged.
 */
import { expect, test } from 'vitest';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { pauseOverdueJobs, resumeJobs } from './overdue.ts';

const home = useTestHome();
const PAST = '2020-01-06T08:00:00+00:00';
const COMING = '2999-01-06T08:00:00+00:00';

test('only what is overdue is planned anew; a job whose one time has passed stays paused and is named', async () => {
  const job = (id: string, next_run_at: string | number | null, enabled = true) => ({
    id,
    name: id,
    enabled,
    next_run_at,
  });
  const brought = [
    job('refused', PAST),
    job('weekly', PAST),
    job('once', Date.parse(PAST) / 1000),
    job('later', COMING),
    job('never', null),
    job('off', PAST, false),
  ];
  const paused = pauseOverdueJobs(Buffer.from(JSON.stringify({ jobs: brought })));
  let { jobs } = JSON.parse(paused.store.toString()) as { jobs: typeof brought };
  expect(jobs.map(({ enabled }) => enabled)).toEqual([false, false, false, true, true, false]);
  // Untouched jobs must keep every field as it came, including the null time and the disabled job
  // with a past one.
  expect(jobs.slice(3)).toEqual(brought.slice(3));

  const store = () => home.write('cron/jobs.json', JSON.stringify({ jobs }));
  store();
  const names = await resumeJobs(paused.ids, home.path(''), async ([, verb = '', , id = '']) => {
    if (verb === 'resume' && id === 'refused') return { ok: false, output: '', error: 'Its time has passed.' };
    // Resuming "once" enables it with a time that is still past, so resumeJobs has to pause it
    // again; "weekly" gets a coming time and stays enabled.
    const next = id === 'weekly' ? COMING : PAST;
    jobs = jobs.map((it) => (it.id === id ? job(id, next, verb === 'resume') : it));
    // resumeJobs learns the outcome from this file, not from the command's answer.
    store();
    return { ok: true, output: '', error: '' };
  });
  expect(names).toEqual(['refused', 'once']);
  expect(jobs.map(({ enabled }) => enabled)).toEqual([false, true, false, true, true, false]);
});

test.each(['no store', '[7, null]', '{"jobs": 1}', '{}'])('a store that says %s stays as it is', (text) => {
  expect(pauseOverdueJobs(Buffer.from(text))).toEqual({ store: Buffer.from(text), ids: [] });
});
