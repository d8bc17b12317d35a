/** Ports that tests which run side by side share out. */

import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type Server } from 'node:net';

/** A default gateway and a hundred named ones. All blocks lie below the ports that the system hands out by itself. */
const BLOCK = 128;

/**
 * Holds the port without keeping the process alive; nothing when it is taken. Who calls there by mistake hears at once
 * that nobody answers, instead of waiting as long as the test runs.
 */
async function hold(port: number): Promise<Server | undefined> {
  const server = createServer((caller) => caller.destroy())
    .listen(port, '127.0.0.1')
    .unref();
  return once(server, 'listening').then(
    () => server,
    () => undefined,
  );
}

/** Ports for one user's gateways. Listening on the one before them tells other tests that the block is taken. */
export async function reservePorts(): Promise<{ first: number; release(): void }> {
  for (;;) {
    const base = 10_000 + BLOCK * randomInt(170);
    const sign = await hold(base);
    if (sign) return { first: base + 1, release: () => void sign.close() };
  }
}

/**
 * A port that stays this process's until somebody listens on it, marked in the same way. One that the system handed out
 * could go to another test in between, whose window we would then drive.
 */
export async function freePort(): Promise<number> {
  for (;;) {
    const base = 6700 + 2 * randomInt(950);
    const probe = (await hold(base)) && (await hold(base + 1));
    if (!probe) continue;
    await new Promise((resolve) => probe.close(resolve));
    return base + 1;
  }
}
