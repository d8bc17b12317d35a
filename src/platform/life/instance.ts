import { createHash } from 'node:crypto';
import { mkdirSync, realpathSync, rmSync, truncateSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as wait } from 'node:timers/promises';
import type { LaunchWish } from '../types.ts';

export type Instance =
  | { first: true; release(): void }
  /** Another process holds the folder; `told` resolves once it knows of this launch. */
  | { first: false; told: Promise<void> };

const TELL_FOR_MS = 2000;
/** Two launches at the same moment are in each other's way: without some patience both would give up. */
const LOCK_PATIENCE_MS = 250;

/**
 * One instance for each user-data folder. The lock is the operating system's, on a small database, so a crash leaves
 * nothing behind that could block the next start.
 */
export function takeInstance(
  userData: string,
  onSecondLaunch: (wish: LaunchWish) => void,
  wish: LaunchWish = 'activate',
): Instance {
  mkdirSync(userData, { recursive: true, mode: 0o700 });
  const address = meetingPoint(realpathSync(userData), process.platform);
  const lockFile = join(userData, 'instance.lock');
  const lock = new DatabaseSync(lockFile, { timeout: LOCK_PATIENCE_MS });
  try {
    lock.exec('PRAGMA journal_mode=MEMORY; BEGIN EXCLUSIVE');
  } catch (error) {
    lock.close();
    if (/not a database|malformed/.test((error as Error).message)) {
      truncateSync(lockFile); // nothing is ever kept in it, so whatever stands there is damage
      return takeInstance(userData, onSecondLaunch, wish);
    }
    if (!/locked|busy/.test((error as Error).message)) throw error;
    return { first: false, told: tellHolder(address, wish) };
  }
  try {
    if (process.platform !== 'win32') rmSync(address, { force: true });
  } catch {
    // Another user's file in the temporary folder must not stop the start; that nobody can listen there is logged below.
  }
  const server = createServer((socket) => {
    socket.on('error', () => {}); // a launch that ended early has said all it had to say
    socket.once('data', (wish) => onSecondLaunch(String(wish) === 'close' ? 'close' : 'activate'));
  });
  server.on('error', (error) => console.warn('[platform] further launches will not raise the window', error));
  server.listen(address).unref();
  return {
    first: true,
    release() {
      server.close();
      lock.close();
    },
  };
}

/** A socket beside the lock, or in the temporary folder where its path would be too long for one. */
function meetingPoint(userData: string, platform: NodeJS.Platform): string {
  const beside = join(userData, 'instance.sock');
  if (platform !== 'win32' && Buffer.byteLength(beside) <= 100) return beside;
  const name = `quorvel-${createHash('sha256').update(userData).digest('hex').slice(0, 16)}`;
  return platform === 'win32' ? String.raw`\\.\pipe\${name}` : join(tmpdir(), `${name}.sock`);
}

/** The holder may have taken the lock a moment ago and not listen yet. */
async function tellHolder(address: string, wish: LaunchWish): Promise<void> {
  for (const end = Date.now() + TELL_FOR_MS; Date.now() < end; await wait(50)) {
    const told = await new Promise<boolean>((resolve) => {
      const socket = connect(address, () => socket.end(wish, () => resolve(true)));
      socket.on('error', () => resolve(false));
    });
    if (told) return;
  }
}
