/*
 * Manages jobs on a remote engine through its HTTP API, using the `ask` function it is given.
 * Creating and pinning share one path: check that the engine supports routes, send the change,
 * then compare the route of the job in the answer. Listing, removing, pausing and resuming are
 * single requests.
 */
import type { ModelRoute } from '../../shared/models/model-route.ts';
import { fieldsOf } from '../../shared/record.ts';
import { orInDoubt } from './in-doubt.ts';
import { jobsIn } from './records.ts';
import type { CronRoad } from './road.ts';
import { jobProvesRoute, routeFields } from './route.ts';

export type AskEngine = (
  path: string,
  options?: { method: 'POST' | 'PATCH' | 'DELETE'; body?: unknown },
) => Promise<unknown>;

export function httpRoad(ask: AskEngine): CronRoad {
  // Encoding keeps an id within one path segment: `a/b` becomes `a%2Fb`.
  const pathOf = (jobId: string) => `/api/jobs/${encodeURIComponent(jobId)}`;

  /** An older engine would take the job and drop its route: somebody else's account might then pay for it. */
  async function remoteCronMutation(method: 'POST' | 'PATCH', path: string, route: ModelRoute, fields = {}) {
    // The route comes last, so it wins over a field of the same name.
    const body = { ...fields, ...routeFields(route) };
    const contract = fieldsOf(fieldsOf(await ask('/v1/runtime/capabilities')).features).cron_job_route_contract;
    if (typeof contract !== 'number' || contract < 1) {
      throw new Error('The remote Agent does not support cron model route contract v1.');
    }
    // Repeating a POST could make a second job, so a lost answer is reported as doubt. Repeating a
    // PATCH sets the same route again.
    const sent = ask(path, { method, body });
    const { job } = fieldsOf(await (method === 'POST' ? orInDoubt(sent) : sent));
    if (!jobProvesRoute(job, route)) throw new Error('The remote cron model route readback did not match the request.');
  }

  return {
    list: async (all) => jobsIn(await ask(all ? '/api/jobs?include_disabled=true' : '/api/jobs')),
    async create({ schedule, prompt = '', name = '', deliver, route }) {
      if (!route) throw new Error('Remote scheduled tasks require a pinned model route.');
      await remoteCronMutation('POST', '/api/jobs', route, { name, schedule, prompt, deliver: deliver || 'local' });
    },
    pin: (jobId, route) => remoteCronMutation('PATCH', pathOf(jobId), route),
    async change(action, jobId) {
      if (action === 'remove') await ask(pathOf(jobId), { method: 'DELETE' });
      else await ask(`${pathOf(jobId)}/${action}`, { method: 'POST' });
    },
    // Throws at once and returns no rejected promise, so a caller needs to be inside an async
    // function or a `try`.
    run() {
      throw new Error('Remote immediate run is unavailable because the legacy API cannot prove execution outcome.');
    },
  };
}
