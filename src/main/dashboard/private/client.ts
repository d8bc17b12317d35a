import type { DashboardMethod, DashboardMethods, DashboardNotification } from '../../../shared/dashboard/protocol.ts';
import { DashboardSocket } from '../../../shared/dashboard/socket.ts';
import type { RuntimeCredentialIdentity } from '../../cloud/index.ts';
import { readDashboardActivity } from '../activity/over-socket.ts';
import { dashboardProcessHasExited, type ManagedDashboard } from '../registry.ts';

const RECENT_EVENTS = 50;
const STOPPED = 'Quorvel dashboard gateway stream stopped';
export const BLOCKED_BY_SHUTDOWN = 'Quorvel dashboard gateway start is blocked by shutdown';

/** The processes behind a client. */
interface PrivateServerHost {
  /** Does all that takes time before a start; what it gives starts the process at once. */
  prepare(): Promise<() => ManagedDashboard>;
  prove(server: ManagedDashboard): Promise<void>;
  end(server: ManagedDashboard): void;
  /** Whoever asks next gets a new client, with the environment of that moment. */
  retire(): void;
  /** Whether client and server are still the ones that stand for the profile. */
  isRegistered(server: ManagedDashboard): boolean;
  hasStaleCredentials(): boolean;
}

/** The main process's own connection to a profile's private server. Once stopped, it never starts again. */
export class PrivateServerClient {
  readonly #host: PrivateServerHost;
  readonly #listeners = new Set<(event: DashboardNotification) => void>();
  #state: 'idle' | 'starting' | 'running' | 'stopping' = 'idle';
  /** Raised by every start and stop: what was begun for an earlier one does nothing any more. */
  #generation = 0;
  #ready: PromiseWithResolvers<void> | undefined;
  #server: ManagedDashboard | undefined;
  #socket: DashboardSocket | undefined;
  #recent: DashboardNotification[] = [];

  constructor(host: PrivateServerHost) {
    this.#host = host;
  }

  get stopping(): boolean {
    return this.#state === 'stopping';
  }

  hasActiveLifecycle(): boolean {
    return this.#state !== 'idle';
  }

  eventStreamGeneration(): number {
    return this.#generation;
  }

  needsRelayRestart(): boolean {
    return this.#host.hasStaleCredentials();
  }

  /** Whether the server is at work. Starts nothing, and rejects in every doubt. */
  async hasObservedActivity(): Promise<boolean> {
    if (this.#state === 'idle') return false;
    const running = this.#captureServer();
    const server = running();
    const active = server && (await readDashboardActivity(server.connection.wsUrl));
    if (active === undefined || !running()) throw new Error('gateway-activity-unavailable');
    return active;
  }

  /** Gives the credentials of the process that runs now, for as long as it is the one that answers. */
  captureRuntimeIdentity(): () => RuntimeCredentialIdentity | undefined {
    const running = this.#captureServer();
    return () => {
      const server = running();
      return server && this.#host.isRegistered(server) ? server.runtimeIdentity : undefined;
    };
  }

  onEvent(listener: (event: DashboardNotification) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** The newest one that fits. */
  findRecentEvent(fits: (event: DashboardNotification) => boolean): DashboardNotification | undefined {
    return this.#recent.findLast(fits);
  }

  /** Starts the server when needed; with a `generation` it starts nothing, and asks only that very server. */
  async request<M extends DashboardMethod>(
    method: M,
    params: DashboardMethods[M]['params'],
    timeoutMs = 120_000,
    generation?: number,
  ): Promise<DashboardMethods[M]['result']> {
    if (this.stopping) throw new Error('Quorvel dashboard gateway stream is stopping');
    if (generation === undefined) await this.start();
    else if (generation !== this.#generation) throw new Error('Quorvel gateway stream changed');
    if (!this.#socket?.connected) throw new Error('Quorvel dashboard gateway stream is not connected');
    return this.#socket.request(method, params, { timeoutMs }).catch((error) => {
      throw this.stopping ? new Error(STOPPED) : error;
    });
  }

  /** Whoever asks during a start shares it. */
  start(): Promise<void> {
    if (this.stopping) return Promise.reject(new Error(BLOCKED_BY_SHUTDOWN));
    if (this.#ready) return this.#ready.promise;
    const generation = ++this.#generation;
    const isWanted = () => generation === this.#generation;
    const ready = Promise.withResolvers<void>();
    [this.#state, this.#ready] = ['starting', ready];
    this.#open(isWanted).then(
      () => {
        if (isWanted()) this.#state = 'running';
        ready.resolve();
      },
      (error) => {
        ready.reject(error);
        if (!isWanted()) return;
        this.#reset();
        this.#host.retire();
      },
    );
    return ready.promise;
  }

  /** From now on nothing is started or asked. The process lives on, for whoever is about to end it with its workers. */
  cancelPendingStart(): void {
    this.#state = 'stopping';
    this.#generation += 1;
    this.#ready?.reject(new Error(STOPPED));
    this.#socket?.close();
  }

  stop(): void {
    this.cancelPendingStart();
    this.#reset();
  }

  async #open(isWanted: () => boolean): Promise<void> {
    const spawn = await this.#host.prepare();
    if (!isWanted()) return;
    const server = spawn();
    this.#server = server;
    const lost = () => {
      if (this.#server === server && this.#state === 'running') this.#reset();
    };
    server.proc.once('exit', () => {
      lost();
      if (this.#state === 'idle') this.#host.retire();
    });
    await this.#host.prove(server);
    if (!isWanted()) return;
    this.#socket = new DashboardSocket({ onEvent: (event) => this.#hear(event), onClose: lost });
    await this.#socket.connect(server.connection.wsUrl);
  }

  #hear(event: DashboardNotification): void {
    if (this.#recent.push(event) > RECENT_EVENTS) this.#recent.shift();
    for (const listener of this.#listeners) listener(event);
  }

  #captureServer(): () => ManagedDashboard | undefined {
    const [server, generation] = [this.#server, this.#generation];
    const isRunning = () => this.#state === 'running' && generation === this.#generation && this.#socket?.connected;
    return () => (server && isRunning() && !dashboardProcessHasExited(server.proc) ? server : undefined);
  }

  #reset(): void {
    this.#socket?.close();
    if (this.#server) this.#host.end(this.#server);
    [this.#socket, this.#server, this.#ready, this.#recent] = [undefined, undefined, undefined, []];
    if (!this.stopping) this.#state = 'idle';
  }
}

/** The first event that fits; it may have come already. */
export function waitForEngineEvent(
  client: Pick<PrivateServerClient, 'findRecentEvent' | 'onEvent'>,
  fits: (event: DashboardNotification) => boolean,
  timeoutMs: number,
): Promise<DashboardNotification> {
  const recent = client.findRecentEvent(fits);
  if (recent) return Promise.resolve(recent);
  const { promise, resolve, reject } = Promise.withResolvers<DashboardNotification>();
  const timer = setTimeout(() => reject(new Error('Timed out waiting for Quorvel gateway readiness')), timeoutMs);
  const off = client.onEvent((event) => {
    if (!fits(event)) return;
    off();
    resolve(event);
  });
  return promise.finally(() => {
    clearTimeout(timer);
    off();
  });
}
