import { expect, test } from 'vitest';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { planOverdueJobs } from './overdue.ts';

const home = useTestHome();
const PAST = '2020-01-06T08:00:00+00:00';
const COMING = '2999-01-06T08:00:00+00:00';

test('only what is overdue is planned anew; a job whose one time has passed stays paused and is named', async () => {
  const job = (id: string, next_run_at: string | number, enabled = true) => ({ id, name: id, enabled, next_run_at });
  let jobs = [
    job('weekly', PAST),
    job('once', Date.parse(PAST) / 1000),
    job('refused', PAST),
    job('later', COMING),
    job('off', PAST, false),
  ];
  const store = () => home.write('cron/jobs.json', JSON.stringify({ jobs }));
  store();
  const asked: string[] = [];
  const names = await planOverdueJobs(home.path(''), async ([, verb = '', , id = '']) => {
    asked.push(`${verb} ${id}`);
    if (verb === 'resume' && id === 'refused') return { ok: false, output: '', error: 'Its time has passed.' };
    const next = id === 'weekly' ? COMING : PAST;
    jobs = jobs.map((it) => (it.id === id ? job(id, next, verb === 'resume') : it));
    store();
    return { ok: true, output: '', error: '' };
  });
  expect(names).toEqual(['once', 'refused']);
  expect(jobs.map(({ enabled }) => enabled)).toEqual([true, false, false, true, false]);
  expect(asked.join()).not.toMatch(/later|off/);
});
