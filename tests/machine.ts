/** What tests that run side by side must share out, and clear away. */
import { execFileSync } from 'node:child_process';
import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type Server } from 'node:net';
import { endProcessTrees } from '../src/main/processes/index.ts';
import { pathThere } from './on-windows.ts';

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

function processes(): { pid: number; command: string }[] {
  return execFileSync('ps', ['-ww', '-ax', '-o', 'pid=,args='], { encoding: 'utf8', maxBuffer: 64 << 20 })
    .split('\n')
    .flatMap((line) => {
      const [, pid, command = ''] = /^\s*(\d+) (.*)$/.exec(line) ?? [];
      return pid ? [{ pid: Number(pid), command }] : [];
    });
}

/** The processes of the engines that are installed below a folder: servers, gateways and their workers. */
export const engineProcessesIn = (folder: string) =>
  processes().filter(({ command }) => command.startsWith(`${folder}/`));

/** Also those that a program of the system runs. */
export const endProcessesNaming = (folder: string) =>
  endProcessTrees(() => processes().flatMap(({ pid, command }) => (command.includes(`${folder}/`) ? [pid] : [])));

/** Gateways outlive the application. They are told by their program, since one on its way up has no record yet. */
export const endProcessesIn = (folder: string) =>
  endProcessTrees(() =>
    processes().flatMap(({ pid, command }) =>
      [`${folder}/`, `${pathThere(folder)}\\`].some((start) => command.startsWith(start)) ? [pid] : [],
    ),
  );
