import { sshProfileHome } from '../engine-command.ts';
import type { SshLine } from '../line/line.ts';

/** The conversations of one profile on one host. */
export interface SshArchive {
  line: SshLine;
  profile: string;
}

interface Home {
  /** What the engine said last. */
  last?: string;
  asking?: Promise<string>;
}

const homes = new WeakMap<SshLine, Map<string, Home>>();

/**
 * Runs a program that only reads, with the home that the engine names for the profile as `home` in its input. The engine
 * is asked every time. To spare a journey the program runs meanwhile on the last known home, and counts if that holds.
 */
export async function readSshArchive<Result>(
  { line, profile }: SshArchive,
  program: string,
  input: object,
): Promise<Result> {
  const known = homes.getOrInsert(line, new Map()).getOrInsert(profile, {});
  const read = (home: string) => line.python<Result>(program, { ...input, home });
  known.asking ??= sshProfileHome(line, profile).finally(() => {
    known.asking = undefined;
  });
  const guess = known.last;
  const early = guess === undefined ? undefined : read(guess);
  early?.catch(() => {}); // Heard below, unless the home is another one.
  const home = await known.asking;
  known.last = home;
  return early && home === guess ? early : read(home);
}
