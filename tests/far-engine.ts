/** An engine as if on another machine: with a home of its own, behind a slow line that can be cut. */
import { spawn } from 'node:child_process';
import { lookup } from 'node:dns/promises';
import { once } from 'node:events';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { root } from '../scripts/build.ts';
import { freePort } from './application.ts';

export const FAR_KEY = 'far-key-5f1c9a7e';

/** The machine's own name where that leads to the loopback: to Chromium it is a host like any other. */
export const farHost = await lookup(hostname(), 4)
  .then(
    ({ address }) => (address.startsWith('127.') ? { name: hostname(), address } : undefined),
    () => undefined,
  )
  .then((found) => found ?? { name: 'localhost', address: '127.0.0.1' });

/** `program` is the engine's folder; an installed one knows the providers by name. */
export async function startFarEngine(home: string, switches = '', program = join(root, 'peers/engine')) {
  const port = await freePort();
  const words = [join(program, 'ostrel'), 'serve', '--host', farHost.address, '--port', String(port)];
  const env = { ...process.env, OSTREL_HOME: home, OSTREL_DASHBOARD_SESSION_TOKEN: FAR_KEY, OSTREL_STANDIN: switches };
  const engine = spawn('/usr/bin/python3', ['-B', ...words], { env, stdio: 'ignore' });
  const answers = () =>
    fetch(`http://${farHost.address}:${port}/health`).then(
      ({ ok }) => ok,
      () => false,
    );
  while (!(await answers())) {
    if (engine.exitCode !== null) throw new Error('The far engine ended at its start.');
    await wait(100);
  }
  return { port, url: `http://${farHost.name}:${port}`, stop: () => void engine.kill('SIGKILL') };
}

/** Holds every byte back for `delayMs`, each way. */
export async function openSlowLine(farPort: number, delayMs = 150) {
  const sockets = new Set<Socket>();
  let isCut = false;
  let cutAfter: RegExp | undefined;

  function cut(): void {
    isCut = true;
    for (const socket of sockets) socket.destroy();
  }

  function carry(from: Socket, to: Socket): void {
    sockets.add(from);
    from.on('error', () => {}); // Its "close" follows.
    from.on('data', (bytes) =>
      setTimeout(() => {
        const isLast = cutAfter?.test(bytes.toString('latin1'));
        if (isLast) cutAfter = undefined;
        to.write(bytes, () => isLast && setTimeout(cut, delayMs / 2));
      }, delayMs),
    );
    from.on('close', () => {
      sockets.delete(from);
      setTimeout(() => to.end(), delayMs);
    });
  }

  const server = createServer((near) => {
    if (isCut) return void near.destroy();
    const far = connect(farPort, farHost.address);
    carry(near, far);
    carry(far, near);
  });
  await once(server.listen(0, farHost.address), 'listening');
  return {
    url: `http://${farHost.name}:${(server.address() as AddressInfo).port}`,
    cut,
    /** Lets the bytes that match arrive, and nothing come back. */
    cutAfter(pattern: RegExp): void {
      cutAfter = pattern;
    },
    mend(): void {
      isCut = false;
    },
    close(): void {
      cut();
      server.close();
    },
  };
}
