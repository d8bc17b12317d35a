import { statSync } from 'node:fs';
import { isMissing } from '../../roots/index.ts';
import { readWholeFile } from './whole-file.ts';

/** Longer than the tick of a file system's clock: two contents of the same tick can look like one. */
const TICK_MS = 50;

/**
 * A reader that parses a file anew only when it is another file than last time. Asking the file system costs next to
 * nothing, so a change by another process shows at once. Callers treat the result as read-only.
 */
export function createCachedReader<T>(parse: (text: string | undefined) => T): (file: string) => T {
  const known = new Map<string, { stamp: string | Buffer; value: T }>();
  return (file) => {
    const found = look(file);
    const { changedAt } = found;
    // A secret manager's pipe is touched whenever somebody reads it; what it gave is kept there.
    const stamp = found.isPipe ? readWholeFile(file) : found.stamp;
    const cached = known.get(file);
    if (cached?.stamp === stamp) return cached.value;
    const mayChangeUnseen = !found.isPipe && Date.now() - changedAt < TICK_MS;
    const value = parse(stamp === '' ? undefined : readWholeFile(file).toString());
    if (mayChangeUnseen) known.delete(file);
    else known.set(file, { stamp, value });
    return value;
  };
}

function look(file: string): { stamp: string; changedAt: number; isPipe: boolean } {
  try {
    const found = statSync(file, { bigint: true });
    const { ino, size, mtimeNs, ctimeNs, ctimeMs } = found;
    return { stamp: `${ino} ${size} ${mtimeNs} ${ctimeNs}`, changedAt: Number(ctimeMs), isPipe: found.isFIFO() };
  } catch (error) {
    if (isMissing(error)) return { stamp: '', changedAt: 0, isPipe: false };
    throw error;
  }
}
