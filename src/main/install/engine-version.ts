/*
 * Keeps the engine's version in memory so that repeated questions don't start a process. A found
 * version stays until `clearVersionCache`; a null one isn't kept, so the next question reads
 * again.
 */
import { runEngineCommand } from '../engine-files/index.ts';
import { canInvokeOstrelCli } from './program.ts';

const VERSION_LIMIT_MS = 10_000;

/** Remembers the engine's version until the engine may be another one. */
export function createVersionCache(read = readVersion) {
  let cached: string | undefined;
  let reading: Promise<string | null> | undefined;
  let generation = 0;

  async function readOnce(): Promise<string | null> {
    const mine = generation;
    const version = await read();
    // If a clear raised `generation` from 0 to 1 during the read, `mine` is still 0: this caller
    // gets its version, but the newer state is left alone.
    if (mine === generation) [cached, reading] = [version ?? undefined, undefined];
    return version;
  }

  return {
    async getOstrelVersion(): Promise<string | null> {
      if (cached !== undefined) return cached;
      reading ??= readOnce();
      return reading;
    },
    clearVersionCache(): void {
      generation += 1;
      [cached, reading] = [undefined, undefined];
    },
  };
}

async function readVersion(): Promise<string | null> {
  if (!canInvokeOstrelCli()) return null;
  const { ok, output } = await runEngineCommand(['--version'], { timeoutMs: VERSION_LIMIT_MS });
  return ok ? output.trim() || null : null;
}
