import { readFileSync, statSync } from 'node:fs';
import { isMissing } from '../roots/index.ts';

/**
 * A reader that parses a file anew only when it is another file than last time. Asking the file system costs next to
 * nothing, so a change by another process shows at once. Callers treat the result as read-only.
 */
export function createCachedReader<T>(parse: (text: string | undefined) => T): (file: string) => T {
  const known = new Map<string, { stamp: string; value: T }>();
  return (file) => {
    const stamp = stampOf(file);
    const cached = known.get(file);
    if (cached?.stamp === stamp) return cached.value;
    const value = parse(stamp === '' ? undefined : readFileSync(file, 'utf8'));
    known.set(file, { stamp, value });
    return value;
  };
}

function stampOf(file: string): string {
  try {
    const { ino, size, mtimeNs, ctimeNs } = statSync(file, { bigint: true });
    return `${ino} ${size} ${mtimeNs} ${ctimeNs}`;
  } catch (error) {
    if (isMissing(error)) return '';
    throw error;
  }
}
