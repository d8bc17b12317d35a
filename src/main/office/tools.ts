/** Finds git, node and npm. An application started from a menu rarely has the search path of the user's shell. */
import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { getEnhancedPath } from '../engine-files/index.ts';
import { findOnWindowsPath, isWindowsCommandScript, type ResolvedCommand } from './invocation.ts';

const LOOKUP_MS = 5000;
const isWindows = process.platform === 'win32';

/** The beginning of a tool's environment, which `environmentFinisher` ends. */
export const toolEnvironment = () => ({ ...process.env, PATH: getEnhancedPath(), HOME: homedir(), TERM: 'dumb' });

/**
 * `windowsScript` can be true on Windows only, whatever the file's ending.
 */
const resolved = (command: string) => ({ command, windowsScript: isWindows && isWindowsCommandScript(command) });

async function resolveCommandOnPath(name: string): Promise<ResolvedCommand | undefined> {
  const env = toolEnvironment();
  if (isWindows) return findOnWindowsPath(name, env.PATH);
  // `which` gets the same enhanced `PATH` that the tool will later run with. A failed or timed-out
  // lookup counts as no lines, so the caller sees undefined and no error.
  const lines = await promisify(execFile)('which', [name], { env, timeout: LOOKUP_MS }).then(
    ({ stdout }) => stdout.split(/\r?\n/),
    () => [], // not there, or the lookup hangs
  );
  const first = lines.map((line) => line.trim()).find(Boolean);
  return first ? resolved(first) : undefined;
}

/** The bare name when nothing is found: then its start says so. */
export const resolveCommand = async (name: string) => (await resolveCommandOnPath(name)) ?? resolved(name);

/**
 * The order matters, for `searchNpm` takes the first path that exists: nvm's versions, the Windows
 * folders, other version managers, then the shared folders. Nothing here checks that a path is
 * there.
 */
async function usualPlacesOfNpm(): Promise<string[]> {
  const { NVM_DIR, NVM_SYMLINK, ProgramFiles, 'ProgramFiles(x86)': programFiles32 } = process.env;
  const versions = join(NVM_DIR || join(homedir(), '.nvm'), 'versions/node');
  const installed = (await readdir(versions).catch(() => [])).filter((name) => name.startsWith('v')).sort();
  // Variables that aren't set leave undefined entries, which `flatMap` drops below.
  const onWindows = [
    NVM_SYMLINK,
    join(homedir(), 'AppData/Roaming/npm'),
    ...[ProgramFiles, programFiles32].map((folder) => folder && join(folder, 'nodejs')),
  ];
  const ofUser = ['.volta/bin', '.asdf/shims', '.local/share/fnm/aliases/default/bin', '.fnm/aliases/default/bin'];
  return [
    ...installed.map((name) => join(versions, name, 'bin/npm')),
    ...(isWindows ? onWindows.flatMap((folder) => (folder ? [join(folder, 'npm.cmd')] : [])) : []),
    ...ofUser.map((folder) => join(homedir(), folder, 'npm')),
    '/usr/local/bin/npm',
    '/opt/homebrew/bin/npm',
  ];
}

/**
 * On Windows the search path goes first. Elsewhere the usual places do, and the path is asked only
 * when none of them exists; the last resort is the bare name `npm`.
 */
async function searchNpm(): Promise<ResolvedCommand> {
  const onPath = isWindows && (await resolveCommandOnPath('npm'));
  if (onPath) return onPath;
  const usual = (await usualPlacesOfNpm()).find(existsSync);
  return usual ? resolved(usual) : resolveCommand('npm');
}

/**
 * Holds the promise, not its result, so calls that overlap share one search. The outcome, even a
 * bare name, stands until the process ends.
 */
let cachedNpm: Promise<ResolvedCommand> | undefined;

export const findNpm = () => (cachedNpm ??= searchNpm());
