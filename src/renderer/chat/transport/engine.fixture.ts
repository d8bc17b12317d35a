/*
 * Puts a scripted socket in place of the global `WebSocket`, so that code which opens one talks to
 * an engine in memory. Each message sent is recorded in `requests` and answered by the entry of
 * `methods` with its name, while unasked events go out through `say`. Call `scriptEngine` before
 * the code under test makes its socket; `say` and `drop` act on the one that opened last.
 */
import { vi } from 'vitest';
import type { SessionInfo } from '../../../shared/dashboard/protocol.ts';

type Params = Record<string, unknown>;
type Answer = object | Promise<object>;

export const RUNTIME_ID = 'a1b2c3d4';
export const STORED_ID = 'stored-1';

/** Refuses a request, as the engine does. */
export function refuse(code: number, message: string): never {
  // The code sits on the error itself, because `send` copies `code` and `message` from whatever a
  // method throws.
  throw Object.assign(new Error(message), { code });
}

/**
 * The spread is shallow: `sessionInfo({ model: 'm2' })` still has 'm1' in its `route`, and a
 * `route` given here replaces the default one whole.
 */
export const sessionInfo = (more: SessionInfo = {}): SessionInfo => ({
  desktop_contract: 7,
  running: false,
  provider: 'custom',
  model: 'm1',
  route: {
    provider: 'custom',
    model: 'm1',
    base_url: 'http://127.0.0.1:8000/v1',
    api_mode_present: true,
    api_mode: 'chat_completions',
    route_kind: 'local',
    provenance: 'agent-live',
  },
  ...more,
});

/**
 * An engine whose every word is in the test's hands. It stands behind the browser's WebSocket; a request is answered by
 * its method below, which a test replaces, and events are sent with `say`.
 */
export function scriptEngine() {
  const requests: { method: string; params: Params }[] = [];
  let socket: ScriptedSocket | undefined;
  let refusals = 0;

  const methods: Record<string, (params: Params) => Answer> = {
    'session.create': () => ({ session_id: RUNTIME_ID, stored_session_id: STORED_ID, info: sessionInfo() }),
    'session.resume': ({ session_id }) => ({
      session_id: RUNTIME_ID,
      stored_session_id: session_id,
      running: false,
      info: sessionInfo(),
    }),
    'session.route': () => sessionInfo(),
    'session.vision': ({ supports_vision }) => ({
      desktop_contract: 7,
      vision_policy: 'native_only',
      supports_vision,
    }),
    'session.interrupt': () => ({ status: 'interrupted' }),
    'prompt.submit': () => ({ status: 'streaming' }),
  };

  class ScriptedSocket extends EventTarget {
    static readonly OPEN = 1;
    readyState = 0;

    constructor() {
      super();
      // Put off until the caller has added its listeners; an event sent from the constructor would
      // reach nobody.
      queueMicrotask(() => {
        if (refusals > 0) {
          // After `refuseConnections(2)` two sockets get only an "error" and stay at state 0, and
          // the third opens.
          refusals--;
          this.dispatchEvent(new Event('error'));
          return;
        }
        socket = this;
        this.readyState = 1;
        this.dispatchEvent(new Event('open'));
      });
    }

    async send(text: string) {
      const { id, method, params } = JSON.parse(text);
      requests.push({ method, params });
      // Starting inside a promise turns a synchronous throw, as from `refuse`, into an error
      // reply. A method that returns a pending promise holds back its own reply only.
      const reply = await Promise.resolve()
        .then(() => methods[method]?.(params) ?? {})
        .then(
          (result) => ({ id, result }),
          (error) => ({ id, error: { code: error.code, message: error.message } }),
        );
      this.receive(reply);
    }

    receive(frame: object) {
      // A reply that is ready only after the close is dropped here.
      if (this.readyState === 1) this.dispatchEvent(new MessageEvent('message', { data: JSON.stringify(frame) }));
    }

    close() {
      if (this.readyState === 3) return;
      this.readyState = 3;
      this.dispatchEvent(new Event('close'));
    }
  }
  vi.stubGlobal('WebSocket', ScriptedSocket);

  return {
    methods,
    requests,
    /** Names of the requests so far; all of them, or those of one method. */
    asked: (method?: string) => requests.map((it) => it.method).filter((it) => !method || it === method),
    sent: (method: string) => requests.filter((it) => it.method === method).map((it) => it.params),
    // Passing `undefined` as the id gives the default too.
    say(type: string, payload: object = {}, session_id: string | undefined = RUNTIME_ID) {
      socket?.receive({ method: 'event', params: { type, session_id, payload } });
    },
    /** Pieces of the answer. */
    words(...texts: string[]) {
      for (const text of texts) this.say('message.delta', { text });
    },
    drop: () => socket?.close(),
    refuseConnections: (count: number) => {
      refusals = count;
    },
  };
}

export type ScriptedEngine = ReturnType<typeof scriptEngine>;
