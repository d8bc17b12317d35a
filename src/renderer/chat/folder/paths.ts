/** Paths are those of the engine's machine, which need not be of this machine's kind. */
const isWindowsPath = (path: string) => /^(?:[a-z]:|\\\\)/i.test(path);

export const isAbsolutePath = (path: string) => /^(?:\/|\\\\|[a-z]:[\\/])/i.test(path);

/** The one spelling of a folder: doubled and closing slashes would make it another one among the recent ones. */
export const tidyPath = (path: string) =>
  path.startsWith('/') ? path.replace(/\/+/g, '/').replace(/(?<=.)\/$/, '') : path;

export const displayName = (path: string) => path.split(/[\\/]/).findLast((part) => part !== '') ?? path;

export function childPath(folder: string, name: string): string {
  const separator = isWindowsPath(folder) ? '\\' : '/';
  return folder.endsWith(separator) || folder.endsWith('/') ? folder + name : folder + separator + name;
}

/**
 * The file that an answer's link means, which may name a line in it. Undefined for what is none, for a relative path
 * without a folder that it could lie in, and for a network share: Windows would greet its owner with the user's login.
 */
export function linkedFile(link: string, folder: string | null): string | undefined {
  const written = link.replace(/(?:#L?\d+(?:-L?\d+)?|(?::\d+)+)$/, '');
  let path = written;
  try {
    path = decodeURIComponent(written);
  } catch {} // A name with a plain "%".
  // "file:///C:/…" has lost its beginning.
  path = path.replace(/^\/(?=[a-z]:[\\/])/i, '');
  if (path === '' || /^(?:#|~|[\\/]{2})/.test(path)) return undefined;
  if (isAbsolutePath(path)) return withoutDots(path);
  return folder === null ? undefined : withoutDots(childPath(folder, path));
}

function withoutDots(path: string): string {
  const shorter = path.replace(/([\\/])(?:\.|(?!\.\.[\\/])[^\\/]+[\\/]\.\.)[\\/]/, '$1');
  return shorter === path ? path : withoutDots(shorter);
}

/** A root is its own parent. */
export function parentPath(path: string): string {
  const root = /^(?:[a-z]:[\\/]|\\\\[^\\]+\\[^\\]+|\/)/i.exec(path)?.[0] ?? '';
  const parent = path.replace(/[\\/][^\\/]+[\\/]*$/, '');
  return parent.length < root.length ? root : parent;
}
