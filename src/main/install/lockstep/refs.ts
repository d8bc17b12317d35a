type LockstepAction = 'none' | 'update' | 'warn-backend-newer';

/**
 * What to do about the installed engine. Refs that differ only after their numbers are replaced, in either direction, and
 * so is another maker's engine: its numbers say nothing about ours.
 */
export function decideLockstep(embedded: string, installed: string | null): LockstepAction {
  if (installed === null) return 'update';
  if (installed === embedded) return 'none';
  const [wanted, present] = [partsOf(embedded), partsOf(installed)];
  return present.name === wanted.name && compareNumbers(present.numbers, wanted.numbers) > 0
    ? 'warn-backend-newer'
    : 'update';
}

function compareNumbers(left: number[], right: number[]): number {
  for (let part = 0; part < Math.max(left.length, right.length); part++) {
    const difference = (left[part] ?? 0) - (right[part] ?? 0);
    if (difference !== 0) return Math.sign(difference);
  }
  return 0;
}

/** "acme-v1.2-r3" is the version 1.2 of "acme-"; "v1.2" has no name. */
function partsOf(ref: string): { name: string; numbers: number[] } {
  const [, name = '', version = ''] = /^((?!v\d)[a-z][\w-]*?[-_](?=v?\d))?v?(.*)$/i.exec(ref) ?? [];
  return { name, numbers: version.split('.').map((part) => Number(/^\d+/.exec(part)?.[0] ?? 0)) };
}
