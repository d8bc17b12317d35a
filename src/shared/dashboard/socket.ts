import { isRecord, jsonOf } from '../record.ts';
import {
  type DashboardMethod,
  type DashboardMethods,
  type DashboardNotification,
  readNotification,
} from './protocol.ts';

const REQUEST_TIMEOUT_MS = 30_000;
/** What the slowest line carries in a second, on which a picture and what waits behind it still arrive. */
const SLOWEST_LINE = 16 << 10;
const CONNECT_TIMEOUT_MS = 10_000;

/** The request may have reached the engine; only its answer is missing. */
export class DashboardRequestTimeoutError extends Error {
  readonly method: string;

  constructor(method: string) {
    super(`Quorvel dashboard request timed out: ${method}`);
    this.name = 'DashboardRequestTimeoutError';
    this.method = method;
  }
}

/** The request certainly never left. Raised only for requests that carry a send boundary. */
export class DashboardRequestNotSentError extends Error {
  constructor(message: string) {
    super(message);
    this.name = 'DashboardRequestNotSentError';
  }
}

/** The engine has answered, and declined. */
export class DashboardRefusalError extends Error {
  /** Some refusals have none. */
  readonly code: number | undefined;

  constructor(message: string, code?: number) {
    super(message);
    this.name = 'DashboardRefusalError';
    this.code = code;
  }
}

/** The connection went away before the answer came. */
export class DashboardConnectionClosedError extends Error {
  constructor() {
    super('Quorvel dashboard WebSocket closed');
    this.name = 'DashboardConnectionClosedError';
  }
}

/** Tells a request that never left from one that left and whose fate is unknown. */
interface DashboardSendBoundary {
  /** Called just before the frame is written. Throws to keep it back. */
  beforeSend?(): void;
  /** The frame is on its way. */
  onSent(): void;
}

interface DashboardSocketOptions {
  onEvent?(event: DashboardNotification): void;
  /** The far side went away. Not called for a socket that this client closed or replaced itself. */
  onClose?(): void;
  /** Asked before a request, and again when its end arrives: throws when its sender has moved on. */
  guard?(method: DashboardMethod, ended: boolean): void;
}

interface RequestOptions {
  timeoutMs?: number;
  boundary?: DashboardSendBoundary;
}

interface Pending {
  resolve(result: unknown): void;
  reject(error: Error): void;
  /** How much of the line it may still take. */
  length: number;
  timer: ReturnType<typeof setTimeout>;
}

/** One connection to an engine's dashboard server. Every request ends exactly once. */
export class DashboardSocket {
  readonly #options: DashboardSocketOptions;
  readonly #pending = new Map<number, Pending>();
  #socket: WebSocket | undefined;
  #nextId = 1;

  constructor(options: DashboardSocketOptions = {}) {
    this.#options = options;
  }

  get connected(): boolean {
    return this.#socket?.readyState === WebSocket.OPEN;
  }

  connect(url: string): Promise<void> {
    this.close();
    const socket = new WebSocket(url);
    this.#socket = socket;
    const isCurrent = () => this.#socket === socket;

    return new Promise((resolve, reject) => {
      const fail = (message: string) => {
        clearTimeout(timer);
        reject(new Error(message));
      };
      const giveUp = (message: string) => {
        if (isCurrent()) this.#socket = undefined;
        socket.close();
        fail(message);
      };
      const timer = setTimeout(() => giveUp('Quorvel dashboard WebSocket connection timed out'), CONNECT_TIMEOUT_MS);

      const onEarlyError = () => giveUp('Could not connect to Quorvel dashboard WebSocket');
      socket.addEventListener('error', onEarlyError);
      socket.addEventListener('open', () => {
        // From here on a broken connection is told by "close".
        socket.removeEventListener('error', onEarlyError);
        if (!isCurrent()) return giveUp('Quorvel dashboard WebSocket connection superseded');
        clearTimeout(timer);
        resolve();
      });
      socket.addEventListener('message', (message) => {
        if (isCurrent()) this.#receive(message.data);
      });
      socket.addEventListener('close', () => {
        fail('Quorvel dashboard WebSocket closed');
        if (!isCurrent()) return;
        this.#socket = undefined;
        this.#rejectPending();
        this.#options.onClose?.();
      });
    });
  }

  async request<M extends DashboardMethod>(
    method: M,
    params: DashboardMethods[M]['params'],
    options: RequestOptions = {},
  ): Promise<DashboardMethods[M]['result']> {
    this.#options.guard?.(method, false);
    try {
      return (await this.#send(method, params, options)) as DashboardMethods[M]['result'];
    } finally {
      this.#options.guard?.(method, true);
    }
  }

  /** Drops the connection. What waits for an answer fails; `onClose` is not called. */
  close(): void {
    const socket = this.#socket;
    this.#socket = undefined;
    this.#rejectPending();
    socket?.close();
  }

  #send(method: string, params: object, { timeoutMs, boundary }: RequestOptions) {
    return new Promise((resolve, reject) => {
      const notSent = (message: string) => (boundary ? new DashboardRequestNotSentError(message) : new Error(message));
      const socket = this.#socket;
      if (!socket || !this.connected) throw notSent('Quorvel dashboard WebSocket is not connected');

      const id = this.#nextId++;
      const frame = JSON.stringify({ jsonrpc: '2.0', id, method, params });
      boundary?.beforeSend?.();
      const timer = setTimeout(() => {
        this.#pending.delete(id);
        reject(new DashboardRequestTimeoutError(method));
      }, timeoutMs ?? this.#patienceFor(frame.length));
      this.#pending.set(id, { resolve, reject, length: frame.length, timer });
      try {
        socket.send(frame);
      } catch {
        clearTimeout(timer);
        this.#pending.delete(id);
        throw notSent('Quorvel dashboard WebSocket did not send the request');
      }
      boundary?.onSent();
    });
  }

  #patienceFor(length: number): number {
    const before = this.#pending.values().reduce((sum, other) => sum + other.length, 0);
    return REQUEST_TIMEOUT_MS + 1000 * Math.floor((before + length) / SLOWEST_LINE);
  }

  #receive(data: unknown): void {
    const frame = jsonOf(String(data));
    if (!isRecord(frame)) return;
    const event = readNotification(frame);
    if (event) this.#options.onEvent?.(event);
    else if (!('method' in frame)) this.#settle(frame);
  }

  #settle(reply: Record<string, unknown>): void {
    const pending = this.#pending.get(reply.id as number);
    if (!pending) return; // Too late: its sender has given up.
    this.#pending.delete(reply.id as number);
    clearTimeout(pending.timer);
    if (reply.error) pending.reject(refusal(reply.error));
    else pending.resolve(reply.result);
  }

  #rejectPending(): void {
    const pending = [...this.#pending.values()];
    this.#pending.clear();
    for (const { timer, reject } of pending) {
      clearTimeout(timer);
      reject(new DashboardConnectionClosedError());
    }
  }
}

function refusal(error: unknown): DashboardRefusalError {
  const { message, code } = isRecord(error) ? error : { message: error, code: undefined };
  const text = typeof message === 'string' && message ? message : 'Quorvel dashboard request failed';
  return new DashboardRefusalError(text, typeof code === 'number' ? code : undefined);
}
