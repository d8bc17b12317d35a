import { describe, expect, test } from 'vitest';
import { createWorkQuestion } from '../processes/index.ts';
import { readApiGatewayActivity } from './api-activity.ts';

const answering = (body: unknown) => async () => Response.json(body);

describe('a gateway', () => {
  const queues = { status: 'ok', active_api_runs: 0, process_completions: 0, active_delegations: 0 };
  const health = (change: object = {}, queue: object = {}) => ({
    platform: 'ostrel-agent',
    pid: 5,
    gateway_state: 'running',
    gateway_busy: false,
    active_agents: 0,
    readiness: { checks: { background_queues: { ...queues, ...queue } } },
    ...change,
  });
  const ask = (answer: unknown, repliesOnly?: boolean) =>
    readApiGatewayActivity('http://127.0.0.1:8642', {}, 5, answering(answer), repliesOnly);

  test('only finished processes: busy, but not with an answer', async () => {
    expect(await ask(health())).toBe(false);
    expect(await ask(health({}, { process_completions: 2 }))).toBe(true);
    expect(await ask(health({}, { process_completions: 2 }), true)).toBe(false);
    expect(await ask(health({}, { active_delegations: 1 }), true)).toBe(true);
  });

  test.each([health({ gateway_state: 'starting' }), health({}, { status: 'late' }), health({ pid: 6 }), {}])(
    'doubt: %j',
    async (answer) => await expect(ask(answer)).rejects.toThrow('gateway-activity-unavailable'),
  );

  test('one that is busy and not quite well never counts as hung', async () => {
    const isAtWork = (busy: boolean) => {
      let now = 0;
      const asked = () => ask(health({ gateway_busy: busy }, { status: 'late' }));
      const pause = async () => {
        now += 10_000;
      };
      return createWorkQuestion(asked, { now: () => now, pause })('work', true);
    };
    expect([await isAtWork(true), await isAtWork(false)]).toEqual([true, false]);
  });
});
