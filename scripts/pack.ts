/** Makes archives in memory, for the stand-ins and for tests. It packs whatever it is told, hostile entries too. */
import { buffer } from 'node:stream/consumers';
import { crc32, deflateRawSync } from 'node:zlib';
import tar, { type Header } from 'tar-stream';

export interface Packed {
  name: string;
  content?: string | Buffer;
  type?: Header['type'];
  mode?: number;
  /** What a zip's headers say in place of the true size. */
  claimedSize?: number;
  /** The name as a zip holds it, in a code page that it doesn't name. */
  rawName?: Buffer;
}

export const packedFiles = (files: Record<string, string>): Packed[] =>
  Object.entries(files).map(([name, content]) => ({ name, content }));

export function packTar(entries: Packed[]): Promise<Buffer> {
  const pack = tar.pack();
  for (const { name, content = '', type, mode } of entries) {
    const link = type === 'symlink' || type === 'link' ? { linkname: String(content) } : undefined;
    pack.entry({ name, type, mode, mtime: new Date(0), ...link }, link ? '' : content);
  }
  pack.finalize();
  return buffer(pack as AsyncIterable<Buffer>);
}

/** Little-endian numbers, each with its width in bytes. */
function numbers(...fields: [width: number, value: number][]): Buffer {
  return Buffer.concat(
    fields.map(([width, value]) => {
      const field = Buffer.alloc(width);
      field.writeUIntLE(value, 0, width);
      return field;
    }),
  );
}

export function packZip(entries: Packed[]): Buffer {
  const [files, index]: [Buffer[], Buffer[]] = [[], []];
  let offset = 0;
  for (const { name, content = '', type, mode: rights = 0, claimedSize, rawName } of entries) {
    const [path, data] = [rawName ?? Buffer.from(name), Buffer.from(content)];
    const method = data.length > 0 ? 8 : 0;
    const stored = method ? deflateRawSync(data) : data;
    const sizes = numbers([4, crc32(data)], [4, stored.length], [4, claimedSize ?? data.length], [4, path.length]);
    const common = Buffer.concat([numbers([2, 20], [2, rawName ? 0 : 0x800], [2, method], [4, 0]), sizes]);
    const mode = type === 'symlink' ? 0o120777 : type === 'fifo' ? 0o010644 : rights;
    const file = Buffer.concat([numbers([4, 0x04034b50]), common, path, stored]);
    files.push(file);
    index.push(numbers([4, 0x02014b50], [2, 0x314]), common, numbers([6, 0], [4, mode * 0x10000], [4, offset]), path);
    offset += file.length;
  }
  const [listed, count] = [Buffer.concat(index), entries.length];
  const end = numbers([4, 0x06054b50], [4, 0], [2, count], [2, count], [4, listed.length], [4, offset], [2, 0]);
  return Buffer.concat([...files, listed, end]);
}
