import type { Connection } from './connection.ts';
import { ensureLineForAnswer } from './dead-line.ts';
import { type Payload, trimmedText } from './payloads/text.ts';
import { nobodyWaits } from './session/errors.ts';
import type { Tab } from './tab.ts';
import type { AnswerOutcome, AskedSecret } from './types.ts';

/** The agent's work needs a password or a key. A closed tab refuses, so that the turn can go on without it. */
export function askSecret(tab: Tab, payload: Payload, connection: Connection, type: string): void {
  const requestId = trimmedText(payload, 'request_id');
  if (requestId === '') return;
  const request: AskedSecret = {
    requestId,
    kind: type === 'sudo.request' ? 'sudo' : 'secret',
    variable: trimmedText(payload, 'env_var'),
    prompt: trimmedText(payload, 'prompt'),
  };
  tab.setAsking({ secrets: [...without(tab, requestId), request] });
  tab.options.setToolProgress(null);
  if (tab.options.runActivity?.backgroundClosed) refuseSecrets(tab, connection);
}

/** An empty value refuses. It goes to the engine only; a failure leaves the request waiting. */
export async function answerSecret(
  tab: Tab,
  connection: Connection,
  requestId: string,
  value: string,
): Promise<AnswerOutcome> {
  const waits = () => tab.asking.secrets.find((it) => it.requestId === requestId);
  const client = waits() && (await ensureLineForAnswer(tab, connection));
  const request = waits();
  if (!client || !request) return 'over';
  const outcome = await respond(client, request, value).then(
    () => 'taken' as const,
    (error) => {
      if (nobodyWaits(error)) return 'over' as const;
      throw error;
    },
  );
  tab.setAsking({ secrets: without(tab, requestId) });
  return outcome;
}

const respond = (
  client: NonNullable<Connection['client']>,
  { kind, requestId: request_id }: AskedSecret,
  value: string,
) =>
  kind === 'sudo'
    ? client.request('sudo.respond', { request_id, password: value })
    : client.request('secret.respond', { request_id, value });

const without = (tab: Tab, requestId: string) => tab.asking.secrets.filter((it) => it.requestId !== requestId);

export function refuseSecrets(tab: Tab, { client }: Connection): void {
  // The engine's own time limit ends them as well.
  for (const request of tab.asking.secrets) if (client) respond(client, request, '').catch(() => {});
  withdrawSecrets(tab);
}

/** The engine no longer waits for them. */
export function withdrawSecrets(tab: Tab): void {
  if (tab.asking.secrets.length > 0) tab.setAsking({ secrets: [] });
}
