import { profileKey } from '../../../profile-paths/index.ts';
import type { YamlSession } from '../../../shared-files/index.ts';
import { sshHost } from '../current.ts';
import { sshProfileHome } from '../engine-command.ts';
import { sshChangeFile, sshEditConfig, sshReadConfig, sshReadEnv, sshReadFile, sshSetEnvValues } from '../files.ts';
import type { SshLine } from '../line/line.ts';

/** Asking starts the engine's program there, and a page asks for a dozen values at once. */
const homes = new WeakMap<SshLine, Map<string, Promise<string>>>();

function homeOf(line: SshLine, profile: string): Promise<string> {
  const known = homes.get(line) ?? new Map<string, Promise<string>>();
  const home = known.get(profile) ?? sshProfileHome(line, profile);
  homes.set(line, known.set(profile, home));
  home.catch(() => known.delete(profile)); // The caller hears of it, and the next one asks again.
  return home;
}

export const forgetProfileHome = (line: SshLine, profile: string): void => void homes.get(line)?.delete(profile);

export type FarProfile = Awaited<ReturnType<typeof farProfile>>;

/** A profile's files on the host that is connected now, by their names inside its home. */
export async function farProfile(profile?: string, { line, gateways } = sshHost()) {
  const home = await homeOf(line, profileKey(profile));
  return {
    line,
    gateways,
    home,
    read: (file: string) => sshReadFile(line, `${home}/${file}`),
    change: (file: string, edit: Parameters<typeof sshChangeFile>[2]) =>
      sshChangeFile(line, `${home}/${file}`, edit, { makeFolder: file.includes('/') }),
    env: () => sshReadEnv(line, home),
    setEnv: (changes: Parameters<typeof sshSetEnvValues>[2]) => sshSetEnvValues(line, home, changes),
    config: () => sshReadConfig(line, home),
    editConfig: (edit: (config: YamlSession) => void) => sshEditConfig(line, home, edit),
  };
}
