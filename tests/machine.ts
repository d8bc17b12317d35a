/** What tests that run side by side must share out, and clear away. */
import { execFileSync } from 'node:child_process';
import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:net';
import { endProcessTrees } from '../src/main/processes/index.ts';

/** A default gateway and a hundred named ones. All blocks lie below the ports that the system hands out by itself. */
const BLOCK = 128;

/** Ports for one user's gateways. Listening on the one before them tells other tests that the block is taken. */
export async function reservePorts(): Promise<{ first: number; release(): void }> {
  for (;;) {
    const base = 10_000 + BLOCK * randomInt(170);
    const sign = createServer().listen(base, '127.0.0.1').unref();
    try {
      await once(sign, 'listening');
      return { first: base + 1, release: () => void sign.close() };
    } catch {
      // Taken: try another.
    }
  }
}

/** The processes of the engines that are installed below a folder: servers, gateways and their workers. */
export function engineProcessesIn(folder: string): { pid: number; command: string }[] {
  return execFileSync('ps', ['-ww', '-ax', '-o', 'pid=,args='], { encoding: 'utf8', maxBuffer: 64 << 20 })
    .split('\n')
    .flatMap((line) => {
      const [, pid, command = ''] = /^\s*(\d+) (.*)$/.exec(line) ?? [];
      return command.startsWith(`${folder}/`) ? [{ pid: Number(pid), command }] : [];
    });
}

/** Gateways outlive the application. They are told by their program, since one on its way up has no record yet. */
export const endProcessesIn = (folder: string) =>
  endProcessTrees(() => engineProcessesIn(folder).map(({ pid }) => pid));
