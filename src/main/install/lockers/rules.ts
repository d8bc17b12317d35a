import { posix, win32 } from 'node:path';
import { interpreterNames } from '../../processes/index.ts';

export interface ProcessRow {
  pid: number;
  /** Always 0 on Windows. */
  ppid: number;
  /** Empty when the system doesn't tell. */
  exe: string;
  command: string;
  started: string;
}

interface Installation {
  platform: NodeJS.Platform;
  /** The folders of the install home that hold programs. */
  objects: string[];
  python: string;
  script: string;
  /** Through all links; nothing for a path that leads nowhere. */
  realpath(path: string): string | undefined;
}

const PROFILE_NAME = /^[a-z0-9][a-z0-9_-]*$/;
const FIRST_TOKEN = /^\s*(?:"[^"]*"|\S+)\s+/;
const AS_MODULE = /^-m\s+ostrel_cli\.main\s+/;

/** Whether the engine's command line was told to be a server, rather than to do something for a person. */
function runtimeCommand(text: string | undefined): boolean {
  const words = text?.trim().split(/\s+/) ?? [];
  const named = words[0] === '-p' || words[0] === '--profile';
  if (named && !PROFILE_NAME.test(words[1] ?? '')) return false;
  return ['gateway', 'dashboard', 'serve'].includes(words[named ? 2 : 0] ?? '');
}

/** How a platform compares paths. */
export function pathRules(platform: NodeJS.Platform) {
  const path = platform === 'win32' ? win32 : posix;
  const key = (text: string) => (platform === 'win32' ? win32.normalize(text).toLowerCase() : text);
  function inside(root: string | undefined, file: string): boolean {
    if (root === undefined) return false;
    const way = path.relative(key(root), key(file));
    return !way.startsWith('..') && !path.isAbsolute(way);
  }
  return { key, inside, isAbsolute: path.isAbsolute };
}

/** Which processes have to do with an installation, and which of those may be stopped. */
export function lockerRules({ platform, objects, python, script, realpath }: Installation) {
  const { key, inside, isAbsolute } = pathRules(platform);

  function canonical(file: string): string | undefined {
    const real = isAbsolute(file) ? realpath(file) : undefined;
    return real && key(real);
  }

  const realObjects = objects.map(canonical);
  const realPythons = interpreterNames(canonical(python) ?? '');
  const realScript = canonical(script);
  const installed = (exe: string | undefined) => exe !== undefined && realObjects.some((root) => inside(root, exe));

  /** What follows in a text that begins with one of the paths, plain or in double quotes. */
  function takePath(text: string | undefined, ...paths: (string | undefined)[]): string | undefined {
    const line = text?.trimStart() ?? '';
    const quotes = line.startsWith('"') ? 1 : 0;
    for (const wanted of paths) {
      if (!wanted || key(line.slice(quotes, quotes + wanted.length)) !== key(wanted)) continue;
      const rest = line.slice(quotes + wanted.length);
      if ((quotes ? /^"(?:\s|$)/ : /^(?:\s|$)/).test(rest)) return rest.slice(quotes).trimStart();
    }
    return undefined;
  }

  function related({ exe, command }: Pick<ProcessRow, 'exe' | 'command'>): boolean {
    return (
      (isAbsolute(exe) && objects.some((root) => inside(root, exe))) ||
      takePath(command, python, script) !== undefined ||
      takePath(command.replace(FIRST_TOKEN, ''), script) !== undefined ||
      installed(canonical(exe))
    );
  }

  function authorized(row: ProcessRow): boolean {
    const exe = canonical(row.exe);
    if (!row.started || exe === undefined) return false;
    if (installed(exe)) return true;
    if (exe === realScript) return runtimeCommand(takePath(row.command, script, realScript));
    if (!realPythons.includes(exe)) return false;
    if (runtimeCommand(takePath(takePath(row.command, python, ...realPythons, row.exe), script))) return true;
    // A module names no folder: only our own interpreter's path tells that it is this installation's.
    const words = takePath(row.command, python) ?? '';
    return AS_MODULE.test(words) && runtimeCommand(words.replace(AS_MODULE, ''));
  }

  /** Equal for two readings of one process, different for a later one with its pid; nothing when it can't be told. */
  function identity({ started, command, exe }: ProcessRow): string | undefined {
    const real = canonical(exe);
    return started && command && real ? JSON.stringify([started, command, real]) : undefined;
  }

  return { related, authorized, identity };
}

export type LockerRules = ReturnType<typeof lockerRules>;
