type LockstepAction = 'none' | 'update' | 'warn-backend-newer';

/** What to do about the installed engine. Refs that differ only after their numbers are replaced, in either direction. */
export function decideLockstep(embedded: string, installed: string | null): LockstepAction {
  if (installed === null) return 'update';
  if (installed === embedded) return 'none';
  return compareRefs(installed, embedded) > 0 ? 'warn-backend-newer' : 'update';
}

function compareRefs(a: string, b: string): number {
  const [left, right] = [numbersOf(a), numbersOf(b)];
  for (let part = 0; part < Math.max(left.length, right.length); part++) {
    const difference = (left[part] ?? 0) - (right[part] ?? 0);
    if (difference !== 0) return Math.sign(difference);
  }
  return 0;
}

const numbersOf = (ref: string) =>
  ref
    .replace(/^v/, '')
    .split('.')
    .map((part) => Number(/^\d+/.exec(part)?.[0] ?? 0));
