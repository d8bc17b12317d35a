import { isUtf8 } from 'node:buffer';
import { createHash } from 'node:crypto';
import { buffer } from 'node:stream/consumers';
import { ArchiveError, type Entry, entrySegments, readTar, type TarSource, writeTar } from '../../archives/index.ts';
import { editedEnvText, readEnv } from '../../engine-files/index.ts';
import { profileExists } from '../../profile-paths/index.ts';
import { createPluginDigests } from './plugin-digests.ts';
import { BYTECODE, MOST_TELLING_BYTES, type ProfileSettings, TELLING_FILES, type TellingFile } from './settings.ts';

/** Where the login's tokens go, which no archive may decide, and which installation this is: the archive's may go on elsewhere. */
const OWN_VARIABLES = ['QUORVEL_IDENTITY_URL', 'QUORVEL_NEWAPI_BASE_URL', 'QUORVEL_INSTALL_ID'];

/** An empty file takes no room in an archive, but some on the disk. */
const MOST_ENTRIES = 1_000_000;

/**
 * Writes the engine's archive of one profile anew, and tells what it holds. The engine gets the copy, so that nothing
 * arrives but what was looked at, however oddly the original was packed.
 */
export async function copyProfile(profile: string, source: TarSource, target: string): Promise<ProfileSettings> {
  const files: ProfileSettings['files'] = {};
  const digests = createPluginDigests();
  let entries = 0;

  async function telling(name: TellingFile, entry: Entry): Promise<Buffer | null> {
    if (entry.kind !== 'file' || name in files) throw new ArchiveError('archive-damaged', { entry: name });
    if (entry.size > MOST_TELLING_BYTES) {
      if (name === '.env') throw new ArchiveError('archive-damaged', { entry: name });
      return null;
    }
    const bytes = await buffer(entry.read());
    return name === '.env' ? withOwnVariables(bytes, profile) : bytes;
  }

  await writeTar(target, { isCompressed: true }, (add) =>
    readTar(source, async (entry) => {
      if (++entries > MOST_ENTRIES) throw new ArchiveError('archive-too-many-files');
      const path = entrySegments(entry.name);
      if (!path || entry.kind === 'other') throw new ArchiveError('archive-unsafe-entry', { entry: entry.name });
      const name = path.join('/');
      const [top, ...below] = path;
      const isPlugin = top === 'plugins' && entry.kind === 'file';
      const known = TELLING_FILES.find((it) => it === name.toLowerCase()); // some disks don't tell them apart
      if (name === '' || (isPlugin && path.includes(BYTECODE))) return skip(entry);
      if (known) {
        const bytes = await telling(known, entry);
        files[known] = bytes;
        return add(bytes ? { ...entry, name, size: bytes.length, read: () => chunksOf(bytes) } : { ...entry, name });
      }
      const sum = createHash('sha256');
      await add({ ...entry, name, read: isPlugin ? () => summed(entry.read(), sum) : entry.read });
      if (isPlugin) digests.add(below, sum.digest('hex'));
    }),
  );
  return { files, plugins: digests.all() };
}

function withOwnVariables(bytes: Buffer, profile: string): Buffer {
  const here = profileExists(profile) ? presentEnv(profile) : {};
  const encoding = isUtf8(bytes) ? 'utf8' : 'latin1'; // which gives every byte back as it was
  const changes = Object.fromEntries(OWN_VARIABLES.map((name) => [name, here[name]]));
  try {
    const edited = editedEnvText(bytes.toString(encoding), changes, '.env');
    return edited === undefined ? bytes : Buffer.from(edited, encoding);
  } catch (cause) {
    throw new ArchiveError('archive-damaged', { entry: '.env', cause });
  }
}

function presentEnv(profile: string) {
  try {
    return readEnv(profile);
  } catch {
    return {}; // An import may be what mends it; without the addresses the built-in ones hold.
  }
}

async function* chunksOf(bytes: Buffer): AsyncIterable<Uint8Array> {
  yield bytes;
}

async function* summed(chunks: AsyncIterable<Uint8Array>, sum: ReturnType<typeof createHash>) {
  for await (const chunk of chunks) {
    sum.update(chunk);
    yield chunk;
  }
}

async function skip(entry: Entry): Promise<void> {
  for await (const _ of entry.read());
}
