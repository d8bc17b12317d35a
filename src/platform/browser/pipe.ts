import type { Readable, Writable } from 'node:stream';
import type { Off } from '../types.ts';

/** An event of the browser or, with a session, of one of its pages. */
export interface BrowserEvent {
  method: string;
  // biome-ignore lint/suspicious/noExplicitAny: the browser's protocol; whoever listens for a method knows its fields.
  params: any;
  sessionId?: string;
}

export interface Connection {
  /** Rejects when the browser refuses, and at once when it is gone. */
  // biome-ignore lint/suspicious/noExplicitAny: as above.
  send(method: string, params?: object, sessionId?: string): Promise<any>;
  /** For commands whose failure only means that their page or the browser is gone. */
  tell(method: string, params?: object, sessionId?: string): void;
  on(listener: (event: BrowserEvent) => void): Off;
  /** The browser ended: everything that still waits fails. */
  end(): void;
}

/** Speaks the browser's debugging protocol over its two pipes: JSON messages, each closed by a zero byte. */
export function connectPipe(toBrowser: Writable, fromBrowser: Readable): Connection {
  const waiting = new Map<number, PromiseWithResolvers<unknown> & { method: string; sessionId: string | undefined }>();
  const listeners = new Set<(event: BrowserEvent) => void>();
  let last = 0;
  let ended = false;

  // A broken pipe shows as the browser's exit.
  toBrowser.on('error', () => {});
  fromBrowser.on('error', () => {});
  readMessages(fromBrowser, (text) => {
    const message = JSON.parse(text);
    if (message.id === undefined) {
      if (message.method === 'Target.detachedFromTarget') failWaiting(message.params.sessionId);
      for (const listener of [...listeners]) inform(listener, message);
      return;
    }
    const answer = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.error) answer?.reject(new Error(`${answer.method}: ${message.error.message}`));
    else answer?.resolve(message.result);
  });

  /** A closed page answers nothing more, nor does an ended browser. */
  function failWaiting(session?: string): void {
    for (const [id, { method, sessionId, reject }] of waiting) {
      if (session !== undefined && sessionId !== session) continue;
      waiting.delete(id);
      reject(new Error(`${method}: the ${session ? 'page' : 'browser'} is gone`));
    }
  }

  const connection: Connection = {
    send(method, params = {}, sessionId) {
      if (ended) return Promise.reject(new Error(`${method}: the browser is gone`));
      const answer = Promise.withResolvers<unknown>();
      const id = ++last;
      waiting.set(id, { ...answer, method, sessionId });
      toBrowser.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
      return answer.promise;
    },
    tell(method, params, sessionId) {
      connection.send(method, params, sessionId).catch(() => {}); // see above: nobody is left to act on it
    },
    on(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    end() {
      ended = true;
      failWaiting();
    },
  };
  return connection;
}

/** A listener's error is reported like any uncaught one, but never stops the reading. */
function inform(listener: (event: BrowserEvent) => void, event: BrowserEvent): void {
  try {
    listener(event);
  } catch (error) {
    queueMicrotask(() => {
      throw error;
    });
  }
}

function readMessages(stream: Readable, receive: (text: string) => void): void {
  let parts: Buffer[] = [];
  stream.on('data', (chunk: Buffer) => {
    let rest = chunk;
    for (let end = rest.indexOf(0); end >= 0; end = rest.indexOf(0)) {
      const text = Buffer.concat([...parts, rest.subarray(0, end)]).toString();
      parts = [];
      rest = rest.subarray(end + 1);
      receive(text);
    }
    if (rest.length) parts.push(rest);
  });
}
