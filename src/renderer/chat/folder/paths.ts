import { mediaPlace } from '../../../shared/media.ts';

/** Paths are those of the engine's machine, which need not be of this machine's kind. */
const isWindowsPath = (path: string) => /^(?:[a-z]:|\\\\)/i.test(path);

export const isAbsolutePath = (path: string) => /^(?:\/|\\\\|[a-z]:[\\/])/i.test(path);

/** The one spelling of a folder: doubled and closing slashes would make it another one among the recent ones. */
export const tidyPath = (path: string) =>
  path.startsWith('/') ? path.replace(/\/+/g, '/').replace(/(?<=.)\/$/, '') : path;

export const displayName = (path: string) => path.split(/[\\/]/).findLast((part) => part !== '') ?? path;

/** With a share's server: the name alone could be anybody's "Documents", and Windows greets that server with the login. */
export function folderLabel(path: string): string {
  const name = displayName(path);
  return mediaPlace(path) === 'network' ? `${name} · ${serverOf(path)}` : name;
}

const serverOf = (path: string) => /^(?:[\\/]net)?[\\/]+[^\\/]+/i.exec(withoutDots(path))?.[0] ?? path;

export function childPath(folder: string, name: string): string {
  const separator = isWindowsPath(folder) ? '\\' : '/';
  return folder.endsWith(separator) || folder.endsWith('/') ? folder + name : folder + separator + name;
}

/** What nothing climbs out of: a drive, a share of another machine, or all there is. */
const ROOT = /^(?:[a-z]:[\\/]|[\\/]{2,}[^\\/]+[\\/]+[^\\/]+|[\\/])/i;
const rootOf = (path: string) => ROOT.exec(path)?.[0] ?? '';

/**
 * The file that an answer's link means, which may name a line in it. Undefined for what is none, for a relative path
 * without a folder that it could lie in, and for other machines, since Windows would greet them with the user's login:
 * only the share on which the chat's own folder lies is open to its links.
 */
export function linkedFile(link: string, folder: string | null): string | undefined {
  const written = link.replace(/(?:#L?\d+(?:-L?\d+)?|(?::\d+)+)$/, '');
  let path = written;
  try {
    path = decodeURIComponent(written);
  } catch {} // A name with a plain "%".
  // "file:///C:/…" has lost its beginning.
  path = path.replace(/^\/(?=[a-z]:[\\/])/i, '');
  if (path === '' || /^[#~]/.test(path)) return undefined;
  if (!isAbsolutePath(path)) {
    if (folder === null) return undefined;
    path = childPath(folder, path);
  }
  const file = withoutDots(path);
  return mediaPlace(file) === 'local' || (folder !== null && shareOf(file) === shareOf(folder)) ? file : undefined;
}

/** Of a path that leads to another machine: where one signs in for it. */
const shareOf = (path: string) =>
  (/^\/net\/[^/]+/i.exec(path)?.[0] ?? rootOf(path)).replace(/[\\/]+/g, '/').toLowerCase();

/** The path as every system reads it, with one slash for two. */
function withoutDots(path: string): string {
  const root = rootOf(path);
  const parts: string[] = [];
  for (const part of path.slice(root.length).split(/(?<=[\\/])/)) {
    const name = part.replace(/[\\/]$/, '');
    if (name === '..') parts.pop();
    else if (name !== '' && name !== '.') parts.push(part);
  }
  return childPath(root, parts.join(''));
}

/** A root is its own parent. */
export function parentPath(path: string): string {
  const root = rootOf(path);
  const parent = path.replace(/[\\/][^\\/]+[\\/]*$/, '');
  return parent.length < root.length ? root : parent;
}
