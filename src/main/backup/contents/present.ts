import { hash } from 'node:crypto';
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join, sep } from 'node:path';
import { profileExists, profileHome } from '../../profile-paths/index.ts';
import { createPluginDigests } from './plugin-digests.ts';
import { BYTECODE, MOST_TELLING_BYTES, type ProfileSettings, TELLING_FILES } from './settings.ts';

/** What the profile has now. A piece that can't be read is missing, and so counts as new in every archive. */
export function presentSettings(profile: string): ProfileSettings {
  if (!profileExists(profile)) return { files: {}, plugins: {} };
  const home = profileHome(profile);
  const files = TELLING_FILES.flatMap((name) => {
    const bytes = ifReadable(() => shortFile(join(home, name)));
    return bytes ? [[name, bytes]] : [];
  });
  return { files: Object.fromEntries(files), plugins: ifReadable(() => pluginsIn(join(home, 'plugins'))) ?? {} };
}

function pluginsIn(folder: string): Record<string, string> {
  const digests = createPluginDigests();
  for (const path of readdirSync(folder, { recursive: true, encoding: 'utf8' })) {
    const names = path.split(sep);
    const file = join(folder, path);
    if (!names.includes(BYTECODE) && statSync(file).isFile()) digests.add(names, hash('sha256', readFileSync(file)));
  }
  return digests.all();
}

function shortFile(file: string): Buffer | undefined {
  const { size } = statSync(file);
  return size <= MOST_TELLING_BYTES ? readFileSync(file) : undefined;
}

function ifReadable<T>(read: () => T): T | undefined {
  try {
    return read();
  } catch {
    return undefined; // missing, or damaged: there is nothing that the archive's could be compared with
  }
}
