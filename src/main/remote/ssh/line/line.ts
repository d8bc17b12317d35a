/**
 * The line to an SSH host: one login, with a forwarding for each gateway and a process that waits there for programs.
 *
 * - The programs run on Python 3.6. Values travel as JSON input, never in their text.
 * - What must not end half-way, as a restart, is one program on the host: a lost line doesn't stop it.
 * - After a refused login it pauses, longer each time or until the user asks: no polling page gets them locked out.
 */
import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { mkdtemp } from 'node:fs/promises';
import { type AddressInfo, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { RemoteError } from '../../failure.ts';
import { controlSsh, holdSsh } from './processes.ts';
import { answerOf, type SshLogin } from './words.ts';
import { type SshWorker, startWorker } from './worker.ts';

/** A page may ask for dozens of values at once, and the host may be a small one. */
const PROGRAMS = 8;
const COMMAND_MS = 30_000;
/** Pages ask every few seconds, and servers lock out whoever is refused five times in ten minutes. */
const PAUSES_AFTER_REFUSAL_MS = [10_000, 60_000];
const LONGEST_PAUSE_MS = 300_000;
const SHARES_CONNECTIONS = process.platform !== 'win32';
const NO_FORWARDINGS = ['-o', 'ClearAllForwardings=yes'];

interface Connection {
  /** The options by which another `ssh` travels on it. */
  shared: string[];
  forwardings: Map<number, Promise<string>>;
  worker?: SshWorker;
}

export type SshLine = ReturnType<typeof openSshLine>;

/** The way to one host. It logs in when first needed, and again after it was lost. */
export function openSshLine(login: SshLogin) {
  let connection: Promise<Connection> | undefined;
  let isClosed = false;
  const ends = new Set<() => void>();
  /** By remote port. They outlast a connection, so that a lost forwarding comes back where it was. */
  const localPorts = new Map<number, number>();
  /** The addresses that lead there at this moment. Anybody may listen at one that doesn't. */
  const openAddresses = new Set<string>();
  const waiting: (() => void)[] = [];
  let running = 0;
  let refusal: { error: RemoteError; count: number; until: number } | undefined;

  function hold(options: string[], onEnd: () => void): Promise<void> {
    if (isClosed) throw new RemoteError('connection-changed');
    const held = holdSsh(login, options, () => {
      ends.delete(held.end);
      onEnd();
    });
    ends.add(held.end);
    return held.ready;
  }

  async function logIn(): Promise<Connection> {
    const folder = await mkdtemp(join(tmpdir(), 'quorvel-ssh-')).catch((error) => {
      connection = undefined; // A full disk may have room at the next try.
      throw error;
    });
    const socket = SHARES_CONNECTIONS ? ['-S', join(folder, 's')] : [];
    const master = SHARES_CONNECTIONS ? ['-o', 'ControlMaster=yes'] : [];
    function forget(): void {
      if (!ends.delete(forget)) return;
      connection = undefined;
      openAddresses.clear();
      rmSync(folder, { recursive: true, force: true });
    }
    ends.add(forget); // At the end of the application nobody waits for the process.
    try {
      await hold([...socket, ...master, ...NO_FORWARDINGS], forget);
    } catch (error) {
      forget();
      if (error instanceof RemoteError && error.code === 'ssh-login-refused') {
        const count = refusal?.count ?? 0;
        refusal = { error, count: count + 1, until: Date.now() + (PAUSES_AFTER_REFUSAL_MS[count] ?? LONGEST_PAUSE_MS) };
      }
      throw error;
    }
    refusal = undefined;
    return { shared: [...socket, '-o', 'ControlMaster=no'], forwardings: new Map() };
  }

  function connected(): Promise<Connection> {
    if (!connection && refusal && Date.now() < refusal.until) throw refusal.error;
    connection ??= logIn();
    return connection;
  }

  async function inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    if (running < PROGRAMS) running++;
    else await new Promise<void>((go) => waiting.push(go));
    try {
      return await work();
    } finally {
      const next = waiting.shift();
      if (next) next();
      else running--;
    }
  }

  /** Another process on the host after one that has ended. */
  function workerOn(current: Connection): SshWorker {
    if (isClosed) throw new RemoteError('connection-changed');
    if (current.worker) return current.worker;
    const worker = startWorker(login, [...current.shared, ...NO_FORWARDINGS], () => {
      ends.delete(worker.end);
      if (current.worker === worker) current.worker = undefined;
    });
    ends.add(worker.end);
    current.worker = worker;
    return worker;
  }

  /** What was sent on a dead line would be lost, and is found out only a quarter of a minute later. */
  async function liveWorker(): Promise<SshWorker> {
    const current = await connected();
    const worker = workerOn(current);
    if (await worker.isAlive()) return worker;
    if (current === (await connection)) endAll();
    return workerOn(await connected());
  }

  function endAll(): void {
    for (const end of ends) end();
  }

  async function openForwarding({ shared, forwardings }: Connection, remotePort: number): Promise<string> {
    const port = await freeLocalPort(localPorts.get(remotePort));
    const address = `http://127.0.0.1:${port}`;
    const forwarding = ['-L', `127.0.0.1:${port}:127.0.0.1:${remotePort}`];
    if (SHARES_CONNECTIONS) {
      // Without the user's configuration, whose own forwardings would be asked for too.
      await controlSsh(login, ['-F', '/dev/null', ...shared, '-O', 'forward', ...forwarding]);
    } else {
      await hold(forwarding, () => {
        forwardings.delete(remotePort);
        openAddresses.delete(address);
      });
    }
    localPorts.set(remotePort, port);
    if (connection) openAddresses.add(address);
    return address;
  }

  return {
    login,
    isUp: (): boolean => connection !== undefined,
    leadsTo: (address: string): boolean => openAddresses.has(address),

    /** Runs a Python program there, which reads one JSON document and prints one. A time-out of 0 is none. */
    async python<Result>(program: string, input: unknown = null, timeoutMs = COMMAND_MS): Promise<Result> {
      const run = async () => (await liveWorker()).run(program, input, timeoutMs);
      try {
        // Nothing may queue behind what has no end.
        return answerOf(await (timeoutMs === 0 ? run() : inTurn(run))) as Result;
      } catch (error) {
        // It was we who cut it, not the network.
        throw isClosed ? new RemoteError('connection-changed') : error;
      }
    },

    /** The address on this machine that leads to a loopback port there; at `localPort`, if that is free. */
    async forward(remotePort: number, localPort?: number): Promise<string> {
      if (localPort && !localPorts.has(remotePort)) localPorts.set(remotePort, localPort);
      const current = await connected();
      const address = current.forwardings.get(remotePort) ?? openForwarding(current, remotePort);
      current.forwardings.set(remotePort, address);
      return address.catch((error) => {
        current.forwardings.delete(remotePort);
        throw error;
      });
    },

    /** The user asks in person, and may have unlocked the key meanwhile. */
    forgetRefusal(): void {
      refusal = undefined;
    },

    close(): void {
      isClosed = true;
      endAll();
    },
  };
}

/** The wanted one, unless somebody has taken it meanwhile. */
async function freeLocalPort(wanted = 0): Promise<number> {
  const server = createServer().listen(wanted, '127.0.0.1');
  try {
    await once(server, 'listening');
  } catch (error) {
    if (wanted === 0) throw error;
    return freeLocalPort();
  }
  const { port } = server.address() as AddressInfo;
  await once(server.close(), 'close');
  return port;
}
