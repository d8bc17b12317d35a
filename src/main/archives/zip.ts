import { isUtf8 } from 'node:buffer';
import { crc32 } from 'node:zlib';
import type { Entry as ZipEntry, ZipFile } from 'yauzl';
import { decodeChinese } from '../../shared/text-encoding.ts';
import { ArchiveError, asArchiveFailure } from './archive-error.ts';
import { createWriter, type Entry, type ExtractOptions, MOST_FILES } from './writer.ts';

const TYPE_BITS = 0o170000;
const FILE = 0o100000;
const FOLDER = 0o040000;
const UNICODE_NAME_FIELD = 0x7075;

/** Unpacks into the existing, empty folder `out`, which the caller removes after a rejection. */
export async function extractZip(archive: string, out: string, options: ExtractOptions = {}): Promise<void> {
  const { default: yauzl } = await import('yauzl');
  const { write } = createWriter(out, options);
  let zip: ZipFile | undefined;
  try {
    options.signal?.throwIfAborted();
    // Names stay bytes, or the reader would refuse an unsafe one in words of its own.
    zip = await yauzl.openPromise(archive, { decodeStrings: false, autoClose: false });
    if (zip.entryCount > 2 * MOST_FILES) throw new ArchiveError('archive-too-many-files');
    for await (const entry of zip.eachEntry()) {
      const { generalPurposeBitFlag: flags, fileNameRaw: raw, extraFields } = entry;
      // Many packers write UTF-8 without saying so.
      const name = isUtf8(raw)
        ? raw.toString()
        : (chineseName(entry) ?? yauzl.getFileNameLowLevel(flags, raw, extraFields, true));
      const read = checkedContent.bind(null, zip, entry, name);
      const executable = options.keepsExecutable && (modeOf(entry) & 0o100) !== 0;
      await write({ name, kind: kindOf(name, entry), size: entry.uncompressedSize, executable, read });
    }
  } catch (error) {
    throw asArchiveFailure(error, options.signal);
  } finally {
    zip?.close();
  }
}

const chineseName = ({ fileNameRaw: raw, extraFields }: ZipEntry): string | undefined =>
  extraFields.some(({ id }) => id === UNICODE_NAME_FIELD) ? undefined : decodeChinese(raw);

const modeOf = ({ externalFileAttributes }: ZipEntry): number => externalFileAttributes >>> 16;

function kindOf(name: string, entry: ZipEntry): Entry['kind'] {
  const type = modeOf(entry) & TYPE_BITS;
  if (![0, FILE, FOLDER].includes(type)) return 'other';
  return type === FOLDER || /[\\/]$/.test(name) ? 'folder' : 'file';
}

/** The reader checks sizes, but no checksum. */
async function* checkedContent(zip: ZipFile, entry: ZipEntry, name: string): AsyncIterable<Uint8Array> {
  let sum = 0;
  for await (const chunk of await zip.openReadStreamPromise(entry)) {
    sum = crc32(chunk, sum);
    yield chunk;
  }
  if (sum !== entry.crc32) throw new ArchiveError('archive-damaged', { entry: name });
}
