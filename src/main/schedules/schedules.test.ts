/*
 * Checks the roads to scheduled jobs with fake engines: how printed output is read, which routes
 * are refused, and what a lost connection means. Several cases turn on the difference between a
 * request that surely failed and one whose outcome nobody heard. The last one follows runs of
 * several jobs and profiles while one of them is ended.
 */
import { expect, test, vi } from 'vitest';
import { classifyCronRunOutput, parseCronListOutput } from './command-output.ts';
import { commandRoad } from './command-road.ts';
import { httpRoad } from './http-road.ts';
import { orUnheard } from './in-doubt.ts';
import { endRuns, followRun } from './local-runs.ts';
import { jobsIn } from './records.ts';
import { routeArgs } from './route.ts';

/**
 * vi.mock is moved above the imports, so the function it uses has to be hoisted with it.
 */
const endRootWork = vi.hoisted(() => vi.fn(async () => ({ clean: true })));
vi.mock('../dashboard/index.ts', () => ({ endRootWork }));

const route = { provider: 'custom', model: 'm', baseUrl: ' http://h/v1// ' };

test.each([
  ['log\n Ran now: succeeded. \n', undefined],
  ['Ran now: succeeded.\nran now:  FAILED', 'failed'],
  ['It will run on the next scheduler tick.', 'queued'],
  ['execution_skipped\nRan now: succeeded.', 'skipped'],
  ['Ran now: succeeded.\nRan now: succeeded.', 'unconfirmed'],
  ['', 'unconfirmed'],
])('a run that prints %j', (output, outcome) => {
  const result = classifyCronRunOutput(output);
  // Success goes with a missing outcome and nothing else; two success lines in one output are not
  // taken as proof.
  expect([result.success, result.outcome]).toEqual([!outcome, outcome]);
});

test('a route is refused where the job would lose its API mode', () => {
  // Without an address and with a provider that isn't custom, the API mode is accepted and simply
  // left out of the arguments.
  expect(routeArgs({ provider: 'a', model: 'm', baseUrl: '', apiMode: 'x' })).toEqual(['--provider=a', '--model=m']);
  expect(() => routeArgs({ ...route, apiMode: 'x' })).toThrow('explicit apiMode');
  expect(() => routeArgs({ ...route, apiMode: '  ' })).toThrow('whitespace-only');
  expect(() => routeArgs({ ...route, model: ' ' })).toThrow('provider and model');
});

test('the printed list and the store give the same job', () => {
  // Covers Windows line ends, a colon inside the prompt and an endless repeat, which matches a
  // stored record without `times`.
  const printed = 'Jobs\r\n  a1 [paused]\r\n    Prompt: at 9: go\r\n    Repeat: 2/∞\r\n    Deliver: weixin\r\n';
  const stored = { id: 'a1', enabled: false, prompt: 'at 9: go', repeat: { completed: 2 }, deliver: 'weixin' };
  expect(parseCronListOutput(printed)).toEqual(jobsIn({ jobs: [stored, { name: 'no id' }] }));
  expect(jobsIn([stored])).toMatchObject([{ name: '(unnamed)', schedule: '?', state: 'paused', deliver: ['weixin'] }]);
});

test('a pin counts only once it was read back', async () => {
  // Provider and model agree with the route, but the address is absent, and that alone must fail
  // the pin.
  const run = async () => ({ ok: true, output: '  a [active]\n    Provider: custom\n    Model: m', error: '' });
  await expect(commandRoad({ name: 'SSH', run }).pin('a', route)).rejects.toThrow('SSH cron route readback');
  const forgetful = async () => ({ features: { cron_job_route_contract: 1 }, job: { provider: 'custom', model: 'm' } });
  await expect(httpRoad(forgetful).pin('a', route)).rejects.toThrow('readback did not match');
});

test('an engine that would drop the route is sent no job', async () => {
  const ask = vi.fn(async () => ({ features: {} }));
  await expect(httpRoad(ask).create({ schedule: '* * * * *', route })).rejects.toThrow('contract v1');
  // The single call is the question about features; the job itself was never sent.
  expect(ask).toHaveBeenCalledTimes(1);
});

test.each([
  ['the job', { code: 'unreachable' }, 'job-in-doubt'],
  ['the job', { code: 'rejected', statusCode: 400 }, 'no line'],
  ['the question before it', { code: 'unreachable' }, 'no line'],
])('a line that breaks under %s, with %o', async (what, failure, error) => {
  const broken = Object.assign(new Error('no line'), failure);
  const road = httpRoad(async (_, options) => {
    // Breaks either the POST that carries the job or the question before it. Only an unreachable
    // engine during the POST leaves it open whether the job was created; a rejection with status
    // 400 is a definite answer.
    if ((what === 'the job') === (options?.method === 'POST')) throw broken;
    return { features: { cron_job_route_contract: 1 } };
  });
  await expect(road.create({ schedule: '* * * * *', route })).rejects.toThrow(error);
});

test('a run whose line is lost hasn’t failed', async () => {
  const run = (code: string) => orUnheard(Promise.reject(Object.assign(new Error('no line'), { code })));
  // The run may still be going on, so a lost line resolves to "unheard"; other codes keep
  // rejecting.
  expect(await run('unreachable')).toEqual({ success: false, outcome: 'unheard' });
  await expect(run('ssh-no-engine')).rejects.toThrow('no line');
});

test('a run that the user ends is no failure; those of other jobs and agents go on', async () => {
  const killed = { success: false, error: 'Command failed' };
  const ends = Promise.withResolvers<typeof killed>();
  // All three share one promise, so they fail alike and differ only in profile and job id.
  const runs = [
    followRun('work', 'a', ends.promise),
    followRun('work', 'b', ends.promise),
    followRun('hr', 'a', ends.promise),
  ];
  // Must come before the promise settles: the failure that follows is then read as "stopped" for
  // this run, while the other two keep their error.
  expect(await endRuns('work', 'a')).toBe(true);
  expect(endRootWork).toHaveBeenCalledWith('work', 'schedules', 'a');
  ends.resolve(killed);
  expect(await Promise.all(runs)).toEqual([{ success: false, outcome: 'stopped' }, killed, killed]);
});
