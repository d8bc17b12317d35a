import { hash } from 'node:crypto';
import { readdir, readFile, stat } from 'node:fs/promises';
import { join, sep } from 'node:path';
import { profileExists, profileHome } from '../../profile-paths/index.ts';
import { createPluginDigests } from './plugin-digests.ts';
import { BYTECODE, MOST_TELLING_BYTES, type ProfileSettings, TELLING_FILES } from './settings.ts';

/** What the profile has now. A piece that can't be read is missing, and so counts as new in every archive. */
export async function presentSettings(profile: string): Promise<ProfileSettings> {
  if (!profileExists(profile)) return { files: {}, plugins: {} };
  const home = profileHome(profile);
  const files: ProfileSettings['files'] = {};
  for (const name of TELLING_FILES) files[name] = await ifReadable(shortFile(join(home, name)));
  return { files, plugins: (await ifReadable(pluginsIn(join(home, 'plugins')))) ?? {} };
}

async function pluginsIn(folder: string): Promise<Record<string, string>> {
  const digests = createPluginDigests();
  for (const path of await readdir(folder, { recursive: true })) {
    const names = path.split(sep);
    const file = join(folder, path);
    if (!names.includes(BYTECODE) && (await stat(file)).isFile())
      digests.add(names, hash('sha256', await readFile(file)));
  }
  return digests.all();
}

async function shortFile(file: string): Promise<Buffer | undefined> {
  const found = await stat(file);
  return found.isFile() && found.size <= MOST_TELLING_BYTES ? readFile(file) : undefined;
}

/** Missing, or damaged: there is nothing that the archive's could be compared with. */
const ifReadable = <T>(reading: Promise<T>): Promise<T | undefined> => reading.catch(() => undefined);
