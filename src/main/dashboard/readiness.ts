import { setTimeout as wait } from 'node:timers/promises';
import { proveListener } from './listener.ts';
import { requestJson } from './requests.ts';

const PAUSE_MS = 500;
/** A closed port costs nothing to ask, and opens at any moment. */
const CLOSED_PORT_PAUSE_MS = 15;

/** Resolves as soon as the server answers; rejects once the time is over or `stopped` says that nobody will answer. */
export async function waitForDashboardReady(
  server: Parameters<typeof proveListener>[0],
  timeoutMs: number,
  stopped: () => boolean,
): Promise<void> {
  const { baseUrl, token } = server.connection;
  const deadline = performance.now() + timeoutMs;
  let reason = 'dashboard did not respond';
  while (performance.now() < deadline && !stopped()) {
    try {
      await proveListener(server);
      const left = Math.ceil(deadline - performance.now());
      await requestJson(new URL('/api/status', baseUrl).href, token, Math.min(left, 5000));
      return;
    } catch (error) {
      const { message, code } = error as NodeJS.ErrnoException;
      reason = message;
      await wait(code === 'ECONNREFUSED' ? CLOSED_PORT_PAUSE_MS : PAUSE_MS);
    }
  }
  throw new Error(`Timed out waiting for Quorvel dashboard: ${reason}`);
}
