/** Starts the engine's server and talks to it; for tests and trials. */
import { type ChildProcess, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { freePort } from '../../tests/ports.ts';

type Event = { type: string; session_id?: string; payload: Record<string, unknown> };

export interface Engine {
  port: number;
  token: string;
  process: ChildProcess;
  /**
   * Sends a GET without a body and a POST with one.
   */
  get(path: string, body?: unknown): Promise<Response>;
  chat(): Promise<Chat>;
  stop(): Promise<void>;
}

/** Resolves once the server answers. `installHome` holds the program; `env` may name another data root. */
export async function startEngine(installHome: string, env: NodeJS.ProcessEnv = {}, words?: string[]): Promise<Engine> {
  // One random token serves as session token and API key; the header and the socket address below
  // carry the same one.
  const [port, token, program] = [await freePort(), randomBytes(24).toString('hex'), join(installHome, 'ostrel-agent')];
  const keys = { OSTREL_DASHBOARD_SESSION_TOKEN: token, API_SERVER_KEY: token, API_SERVER_PORT: `${port}` };
  const serve = words ?? ['serve', '--isolated', '--host', '127.0.0.1', '--port', `${port}`];
  // The caller's env is spread last, so its OSTREL_HOME replaces installHome as the data root,
  // while the program still comes from installHome.
  const process_ = spawn(join(program, 'venv/bin/python'), ['ostrel', ...serve], {
    cwd: program,
    env: { ...process.env, OSTREL_HOME: installHome, ...keys, ...env },
    stdio: 'ignore', // its logs lie in the home
  });
  const get = (path: string, body?: unknown) =>
    fetch(`http://127.0.0.1:${port}${path}`, {
      headers: { 'X-Ostrel-Session-Token': token },
      ...(body === undefined ? {} : { method: 'POST', body: JSON.stringify(body) }),
    });
  // Any response ends the wait, even one with an error status, since fetch rejects only when no
  // response comes. The pauses of 25 ms add up to about a minute before it gives up; a process
  // that has exited ends the wait at once.
  for (let tries = 0; !(await get('/api/status').catch(() => null)); tries++) {
    if (process_.exitCode !== null || tries > 2400) throw new Error(`The engine doesn't answer (${process_.exitCode})`);
    await wait(25);
  }
  const stop = async () => {
    // A process that has ended has an exit code or a signal code. Waiting for its 'exit' then
    // would never finish, because that event has already passed.
    if (process_.exitCode === null && process_.signalCode === null && process_.kill()) await once(process_, 'exit');
  };
  return {
    port,
    token,
    process: process_,
    get,
    chat: () => connect(`ws://127.0.0.1:${port}/api/ws?token=${token}`),
    stop,
  };
}

export interface Chat {
  /** Everything that came, in order: events by their type, replies as "reply METHOD". */
  log: string[];
  events: Event[];
  /** Fails with the engine's text and code. */
  request(method: string, params?: object): Promise<Record<string, unknown>>;
  /** The next event that fits, counted from the last one that was waited for. */
  next(type: string, fits?: (payload: Event['payload']) => boolean): Promise<Event['payload']>;
  closed: Promise<unknown>;
  close(): void;
}

async function connect(address: string): Promise<Chat> {
  const socket = new WebSocket(address);
  const opened = Promise.withResolvers<void>();
  const closed = Promise.withResolvers<void>();
  socket.onopen = () => opened.resolve();
  socket.onerror = () => opened.reject(new Error('The engine refuses the connection'));
  socket.onclose = () => closed.resolve();
  const replies = new Map<number, { method: string; resolve(value: never): void; reject(error: Error): void }>();
  const [log, events]: [string[], Event[]] = [[], []];
  // The id of the last request, the index of the first event that next hasn't looked at, and a
  // promise for the next arrival.
  let [number, seen, arrived] = [0, 0, Promise.withResolvers<void>()];

  socket.onmessage = ({ data }) => {
    const frame = JSON.parse(data);
    // A frame with the id of a request is its reply; everything else is taken as an event.
    const waiting = replies.get(frame.id);
    if (waiting) {
      log.push(`reply ${waiting.method}`);
      if (frame.error) waiting.reject(Object.assign(new Error(frame.error.message), { code: frame.error.code }));
      else waiting.resolve(frame.result as never);
    } else {
      events.push(frame.params);
      log.push(frame.params.type);
      // The event is in the list before the waiters wake, as they look for it there. The fresh
      // promise then stands for the arrival after this one.
      arrived.resolve();
      arrived = Promise.withResolvers();
    }
  };
  // The handlers are set before this wait, so events sent right after the opening aren't lost.
  await opened.promise;
  return {
    log,
    events,
    closed: closed.promise,
    close: () => socket.close(),
    request: (method, params = {}) => {
      number += 1;
      socket.send(JSON.stringify({ jsonrpc: '2.0', id: number, method, params }));
      // The entry is made in the same run as the send, so no reply can be handled before it
      // exists.
      return new Promise((resolve, reject) => replies.set(number, { method, resolve, reject }));
    },
    // Events that don't fit are passed over for good: after waiting for b in a, b, a, only the
    // last a is left to find. There is no time limit here; the test's own must end a wait in vain.
    next: async (type, fits = () => true) => {
      for (;;) {
        while (seen < events.length) {
          const event = events[seen++] as Event;
          if (event.type === type && fits(event.payload)) return event.payload;
        }
        await arrived.promise;
      }
    },
  };
}
