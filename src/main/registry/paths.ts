import { lstatSync } from 'node:fs';
import { dirname, isAbsolute, relative, resolve, sep } from 'node:path';

const DEVICE = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i;
const isPlainSegment = (segment: string) => /^[\w.-]*[\w-]$/.test(segment) && !DEVICE.test(segment);

/** A path of the registry that means the same on every system, and stays below its folder. */
export function checkedPath(path: unknown): string {
  if (typeof path !== 'string' || !path.split('/').every(isPlainSegment)) throw new Error('Invalid registry path');
  return path;
}

/** The absolute target, if it lies inside `root` and no link is on the way there. */
export function checkedTarget(root: string, target: string): string {
  const [top, absolute] = [resolve(root), resolve(target)];
  const way = relative(top, absolute);
  if (way === '' || way.split(sep)[0] === '..' || isAbsolute(way))
    throw new Error('Registry destination escapes its root');
  // The root itself is the user's choice, and may well be a link.
  for (let path = absolute; path !== top; path = dirname(path)) {
    if (lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink())
      throw new Error('Registry destination contains a symbolic link');
  }
  return absolute;
}
