import { crc32 } from 'node:zlib';
import type { Files } from './record.ts';

/** An archive without compression and without times: the same files always give the same bytes. */
export function zipOf(files: Files): Buffer {
  const entries: Buffer[] = [];
  const listing: Buffer[] = [];
  let offset = 0;
  for (const [path, text] of Object.entries(files)) {
    const [name, data] = [Buffer.from(path), Buffer.from(text)];
    const [version, utf8Names, stored, midnight, firstDay] = [20, 0x800, 0, 0, 0x21];
    const about = Buffer.concat([
      shorts(version, utf8Names, stored, midnight, firstDay),
      longs(crc32(data), data.length, data.length),
      shorts(name.length, 0),
    ]);
    const entry = Buffer.concat([longs(0x04034b50), about, name, data]);
    entries.push(entry);
    listing.push(Buffer.concat([longs(0x02014b50), shorts(version), about, shorts(0, 0, 0), longs(0, offset), name]));
    offset += entry.length;
  }
  const listed = Buffer.concat(listing);
  const end = [
    longs(0x06054b50),
    shorts(0, 0, entries.length, entries.length),
    longs(listed.length, offset),
    shorts(0),
  ];
  return Buffer.concat([...entries, listed, ...end]);
}

const shorts = (...values: number[]) => Buffer.from(Uint16Array.from(values).buffer);
const longs = (...values: number[]) => Buffer.from(Uint32Array.from(values).buffer);
