/*
 * Carries a plain text turn over the private server's socket, in two stages. First a session is
 * opened or resumed; a failure there lets the caller take another road. Then the prompt is
 * submitted and the session's events are passed on until one promise settles, be it by the
 * engine's end event, a lost server, an interrupt or a refused prompt. Failures of this second
 * stage are thrown, since the prompt may already be at work.
 */
import type { LegacyQuestion, RedirectOutcome } from '../../../shared/chat/legacy-road.ts';
import type { EngineEvent } from '../../../shared/chat/tool-event.ts';
import { textOf } from '../../../shared/record.ts';
import { ORG_RUNTIME_POLICY_UNAVAILABLE } from '../../cloud/index.ts';
import type { PrivateServerClient } from '../../dashboard/index.ts';
import { privateServerClients } from '../../gateway/index.ts';
import { field } from '../../processes/index.ts';
import { type ChatStreamCallbacks, type Turn, TurnFailure } from '../turn.ts';
import { followEngineEvents, questionOf } from './engine-events.ts';

export type PrivateClients = (profile: string) => PrivateServerClient;

type Ask = PrivateServerClient['request'];

/**
 * How often a running turn looks whether its server is still the same one and alive.
 */
const WATCH_MS = 250;
/**
 * How long a stop for closing waits for the turn's end after the interrupt was accepted.
 */
const STOP_LIMIT_MS = 10_000;

/** Only a private server that runs anyway: one more engine process would gain the turn nothing. */
const hasRunningPrivateServer = (profile: string) => !!privateServerClients.get(profile)?.hasActiveLifecycle();

/** Carries a turn over the socket of the profile's private server. False when that can't be used, and nothing was sent. */
export async function sendMessageViaPrivateServer(
  getPrivateServerClient: PrivateClients,
  turn: Turn,
  callbacks: ChatStreamCallbacks,
): Promise<boolean> {
  if (!hasRunningPrivateServer(turn.profile)) return false;
  let client: PrivateServerClient;
  let opened: unknown;
  // Only the opening may fall back. If runTurn stood in here too, a turn that failed halfway would
  // be sent again over the API.
  try {
    client = getPrivateServerClient(turn.profile);
    opened = await openSession(client, turn);
  } catch (error) {
    const { message } = error as Error;
    // The policy holds on the other road as well, so this one must not lead to a fallback.
    if (message === ORG_RUNTIME_POLICY_UNAVAILABLE) throw error;
    console.warn('[chat] Quorvel gateway stream unavailable; falling back to API stream:', message);
    return false;
  }
  // True although nothing was submitted: false would make the caller send the stopped turn over
  // the API.
  if (turn.signal.aborted) return true;
  // Two ids are in play: the page gets the stored one, by which a later turn resumes, while
  // requests and events on the socket use session_id.
  callbacks.onSessionStarted(textOf(field(opened, 'stored_session_id')));
  await runTurn(client, textOf(field(opened, 'session_id')), turn, callbacks);
  return true;
}

async function openSession(
  client: PrivateServerClient,
  { resumeSessionId, history, contextFolder }: Turn,
): Promise<unknown> {
  await client.start();
  const place = contextFolder && { cwd: contextFolder };
  // The history isn't sent along here; it goes only into a session that is newly created.
  if (resumeSessionId)
    return client.request('session.resume', { source: 'desktop', session_id: resumeSessionId, ...place });
  const messages = history.map(({ role, content }) => ({
    role: role === 'agent' ? ('assistant' as const) : role,
    content,
  }));
  return client.request('session.create', { source: 'desktop', messages, ...place });
}

async function runTurn(
  client: PrivateServerClient,
  session_id: string,
  turn: Turn,
  callbacks: ChatStreamCallbacks,
): Promise<void> {
  // Read before the first request of the turn, so that the requests and the watch both hold to the
  // server that has the session.
  const generation = client.eventStreamGeneration();
  /** Never of a later server, which doesn't know the session. */
  const ask: Ask = (method, params) => client.request(method, params, undefined, generation);
  // The first to resolve it decides how the turn ended; later calls change nothing. It is never
  // rejected, so the cleanup below is always reached.
  const ended = Promise.withResolvers<{ error?: string }>();

  const hear = followEngineEvents(callbacks);
  // Set up before the prompt is submitted, or the first events could be missed. Events of other
  // sessions are filtered out by their id.
  const stopListening = client.onEvent((event) => {
    if (event.session_id !== session_id) return;
    passOnQuestion(event as EngineEvent, callbacks, ask);
    const end = hear(event as EngineEvent);
    if (end) ended.resolve(end);
  });
  // A server that dies sends no end event, and without this look the turn would wait for ever.
  const watch = setInterval(() => {
    const isLost = client.eventStreamGeneration() !== generation || !client.hasActiveLifecycle();
    if (isLost) ended.resolve({ error: 'Quorvel dashboard gateway stream stopped' });
  }, WATCH_MS);
  // The turn ends without an error whether the interrupt succeeds or fails, as nobody waits for
  // its answer any more.
  const interrupt = () =>
    void ask('session.interrupt', { session_id })
      .finally(() => ended.resolve({}))
      .catch(() => {}); // gone, and the turn with it
  turn.signal.addEventListener('abort', interrupt);

  callbacks.onHandle({
    // An error with a code is taken for the server's refusal. Without one, as after a lost
    // connection, it can't be told whether the text arrived.
    redirect: (text) =>
      ask('session.steer', { session_id, text }).then(redirectOutcome, (error) =>
        field(error, 'code') ? 'unsupported' : 'unknown',
      ),
    // True only if the turn ended without an error within the limit. A failed interrupt rejects
    // instead. The timer is unreferenced, so that it doesn't keep the process alive.
    async stopForClose() {
      await ask('session.interrupt', { session_id });
      const tooLate = new Promise<false>((resolve) => setTimeout(resolve, STOP_LIMIT_MS, false).unref());
      return Promise.race([ended.promise.then(({ error }) => !error), tooLate]);
    },
  });

  // Not awaited: a successful reply doesn't end the turn, only the events do. A failed one must
  // end it, as no events may follow.
  ask('prompt.submit', { session_id, text: turn.message }).catch(({ message }) => ended.resolve({ error: message }));
  const { error } = await ended.promise;
  stopListening();
  clearInterval(watch);
  turn.signal.removeEventListener('abort', interrupt);
  if (error) throw new TurnFailure(error);
}

/**
 * Each kind is answered by a method of its own, with its own name for the value.
 */
function passOnQuestion(
  { type, session_id = '', payload }: EngineEvent,
  callbacks: ChatStreamCallbacks,
  ask: Ask,
): void {
  const kind = ASKING[type];
  if (!kind) return;
  // The kind from the event's type is put last and so overrides one in the payload.
  const question = questionOf({ ...payload, kind });
  const { requestId: request_id } = question;
  if (kind === 'question') callbacks.onClarify(question, (answer) => ask('clarify.respond', { request_id, answer }));
  if (kind === 'sudo') callbacks.onClarify(question, (password) => ask('sudo.respond', { request_id, password }));
  if (kind === 'secret') callbacks.onClarify(question, (value) => ask('secret.respond', { request_id, value }));
  if (kind !== 'approval') return;
  // An approval is answered by its session, so the session's id serves as the request id, and
  // several open approvals can share it. Anything but "once" is sent as "deny", even "always", so
  // an unexpected answer can't grant more than a single leave.
  callbacks.onClarify({ ...question, requestId: session_id }, (choice) =>
    ask('approval.respond', { session_id, all: false, choice: choice === 'once' ? choice : 'deny' }),
  );
}

const ASKING: Partial<Record<string, LegacyQuestion['kind']>> = {
  'clarify.request': 'question',
  'approval.request': 'approval',
  'sudo.request': 'sudo',
  'secret.request': 'secret',
};

/**
 * A reply with another status, or with none, counts as unsupported, so the caller isn't told that
 * the text was taken.
 */
function redirectOutcome(reply: unknown): RedirectOutcome {
  const status = field(reply, 'status');
  return status === 'redirected' || status === 'queued' ? status : 'unsupported';
}
