import {
  AnswerRefusedError,
  type Fetch,
  field,
  loopbackOrigin,
  readCounts,
  readSmallJson,
} from '../processes/index.ts';

/**
 * Whether the gateway with this pid is working; with `repliesOnly`, whether it is working on an answer. Rejects for
 * every doubt.
 */
export async function readApiGatewayActivity(
  baseUrl: string,
  headers: Record<string, string>,
  expectedPid: number,
  fetchAnswer: Fetch = fetch,
  repliesOnly = false,
): Promise<boolean> {
  try {
    const url = `${loopbackOrigin(baseUrl)}/health/detailed`;
    const answer = await readSmallJson(fetchAnswer, url, headers, (status) => status >= 200 && status < 300);
    const queues = field(field(field(answer, 'readiness'), 'checks'), 'background_queues');
    const busy = field(answer, 'gateway_busy');
    const isAsked = field(answer, 'platform') === 'ostrel-agent' && field(answer, 'pid') === expectedPid;
    const genuine =
      isAsked &&
      field(answer, 'gateway_state') === 'running' &&
      field(queues, 'status') === 'ok' &&
      typeof busy === 'boolean';
    const replies = readCounts([
      field(answer, 'active_agents'),
      field(queues, 'active_api_runs'),
      field(queues, 'active_delegations'),
    ]);
    const [completions = 0] = readCounts([field(queues, 'process_completions')]);
    // One that says it is busy doesn't hang, whatever else is amiss with it.
    if (!genuine) throw isAsked && busy === true ? new AnswerRefusedError('busy') : new Error('another gateway');
    const replying = replies.some((count) => count > 0);
    return repliesOnly ? replying : replying || busy || completions > 0;
  } catch (cause) {
    throw new Error('gateway-activity-unavailable', { cause });
  }
}
