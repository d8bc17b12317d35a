import { randomUUID } from 'node:crypto';
import { closeSync, openSync, renameSync, statSync, writeFileSync } from 'node:fs';
import { removeWhenFree, textWhenFree } from '../../../platform/files/index.ts';

/** A lock lasts for one operation that never waits: one of this age was left by a run that died. */
const GATEWAY_CAS_LOCK_STALE_MS = 30_000;

/**
 * Does `change` under the lock file, which orders the runs of the application. Nobody waits for a lock: false when it is
 * taken, and for every failure. `change` asks `stillHeld` once more just before it publishes.
 */
export function underGatewayCasLock(path: string, change: (stillHeld: () => boolean) => boolean): boolean {
  const token = acquireGatewayCasLock(path) ?? (quarantineExpiredGatewayCasLock(path) && acquireGatewayCasLock(path));
  if (!token) return false;
  const stillHeld = () => succeeds(() => textWhenFree(path) === token);
  const changed = succeeds(() => change(stillHeld));
  // A lock that somebody has set aside and replaced meanwhile is theirs.
  if (stillHeld()) succeeds(() => removeWhenFree(path));
  return changed;
}

function acquireGatewayCasLock(path: string): string | undefined {
  const token = `${JSON.stringify({ version: 1, ownerPid: process.pid, acquiredAt: Date.now(), nonce: randomUUID() })}\n`;
  return createExclusively(path, token) ? token : undefined;
}

function quarantineExpiredGatewayCasLock(path: string): boolean {
  const isExpired = (file: string) => Date.now() - statSync(file).mtimeMs >= GATEWAY_CAS_LOCK_STALE_MS;
  return succeeds(() => {
    if (!isExpired(path)) return false;
    const aside = `${path}.stale.${process.pid}.${randomUUID()}`;
    renameSync(path, aside);
    if (isExpired(aside)) return removeWhenFree(aside);
    // Somebody took the lock anew between the look and the move.
    renameSync(aside, path);
    return false;
  });
}

/** False when the name is taken; a file that could not be filled doesn't stay. */
export function createExclusively(path: string, text: string): boolean {
  return succeeds(() => {
    const handle = openSync(path, 'wx', 0o600);
    const filled = succeeds(() => writeFileSync(handle, text));
    closeSync(handle);
    if (!filled) removeWhenFree(path);
    return filled;
  });
}

function succeeds(step: () => unknown): boolean {
  try {
    return step() !== false;
  } catch {
    return false; // whatever went wrong, the callers take it for a lost race and change nothing
  }
}
