/*
 * Checks when an outdated gateway is restarted and how long a user's stop holds, against a fake
 * line instead of a host. The fake `python` never runs the program it is given: it tells requests
 * apart by the shape of their input and answers from local state.
 */
import { expect, test, vi } from 'vitest';
import { createSshGateways } from './gateway.ts';
import type { SshLine } from './line/line.ts';

/** A host whose gateway runs older code; `actions` are what it was told to do. */
function outdatedGateway() {
  const actions: string[] = [];
  async function python(_: string, asked: string[] | { action?: string; path?: string }) {
    if (Array.isArray(asked)) return { ok: true, output: 'Profile: default\nPath: /far/.ostrel\n', error: '' };
    // Only the `.env` has text and it names no port, so the port falls back to `remotePort`, 8642.
    if (asked.path) return asked.path.endsWith('.env') ? 'API_SERVER_KEY=secret\n' : null;
    if (asked.action && asked.action !== 'status') actions.push(asked.action);
    return { runs: true, pid: 5, isOutdated: true, foreignPorts: [] };
  }
  const forward = async () => 'http://127.0.0.1:8642';
  const line = { python, forward, login: { host: 'far' } } as unknown as SshLine;
  return { actions, ...createSshGateways(line, { remotePort: 8642, mayPatch: () => false }) };
}

const queues = { status: 'ok', active_api_runs: 0, process_completions: 0, active_delegations: 0 };
const resting = {
  platform: 'ostrel-agent',
  pid: 5,
  gateway_state: 'running',
  gateway_busy: false,
  active_agents: 0,
  readiness: { checks: { background_queues: queues } },
};

// A restart yields a new port and key without `awaitsRestart`, hence undefined. The 503 makes the
// activity unreadable, which counts as being at work, so nothing is restarted.
test.each<[string, () => Response, string[], true | undefined]>([
  ['says that it rests', () => Response.json(resting), ['restart'], undefined],
  ['is at work', () => Response.json({ ...resting, active_agents: 1 }), [], true],
  ['doesn’t say', () => new Response(null, { status: 503 }), [], true],
])('a gateway with older code that %s', async (_, answer, actions, awaitsRestart) => {
  vi.stubGlobal('fetch', async () => answer());
  const gateway = outdatedGateway();
  expect(await gateway.target('default', { fresh: true })).toMatchObject({ apiKey: 'secret', awaitsRestart });
  expect(gateway.actions).toEqual(actions);
});

test('a gateway that its user has stopped counts as started again, whoever starts it', async () => {
  const host = { runs: true };
  async function python(_: string, asked: string[] | { action: string }) {
    if (Array.isArray(asked)) return { ok: true, output: 'Profile: default\nPath: /far/.ostrel\n', error: '' };
    if (asked.action === 'stop') host.runs = false;
    return { ...host };
  }
  const line = { python } as unknown as SshLine;
  const { isStopped, stop } = createSshGateways(line, { remotePort: 8642 });
  // Not awaited on purpose: the stop is noted synchronously, and `isStopped` must itself wait for
  // the pending change before it asks the host.
  void stop('default', true);
  expect(await isStopped()).toBe(true);
  // Stands for a start from elsewhere: the next status says that it runs, which removes the note.
  host.runs = true;
  expect(await isStopped()).toBe(false);
});
