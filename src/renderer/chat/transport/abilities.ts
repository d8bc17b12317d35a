import type { DashboardSocket } from '../../../shared/dashboard/socket.ts';

const PATIENCE_MS = 4000;

const asked = new WeakMap<DashboardSocket, Promise<boolean>>();

/** Whether a prompt may ask for the turn's name in its receipt. To other engines that wish may be an error. */
export function namesTurns(client: DashboardSocket): Promise<boolean> {
  const known = asked.get(client);
  if (known) return known;
  const answer = client.request('runtime.capabilities', {}, { timeoutMs: PATIENCE_MS }).then(
    ({ owned_turn_redirect }) => owned_turn_redirect === 1,
    () => false, // An older engine doesn't know the question.
  );
  asked.set(client, answer);
  return answer;
}
