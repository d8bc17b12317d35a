import { CORE_DIAGNOSTIC_PREFIX } from '../../../shared/engine/diagnostics.ts';

const MAX_LINE = 8192; // characters, of at most four bytes each
const MAX_CORE_LINE = 131_072;
const OVERSIZED = '[oversized installer line omitted]';
const PREFIX = Buffer.from(CORE_DIAGNOSTIC_PREFIX);

/** Cuts one stream into lines. A line without end costs no memory past its limit. */
export function createLineSplitter(platform: NodeJS.Platform, take: (line: string) => void) {
  let parts: Buffer[] = [];
  let [size, limit, oversized] = [0, 4 * MAX_LINE, false];

  function collect(part: Buffer): void {
    if (oversized || part.length === 0) return;
    parts.push(part);
    size += part.length;
    if (size <= limit) return;
    const core = Buffer.concat(parts).subarray(0, PREFIX.length).equals(PREFIX);
    limit = core ? MAX_CORE_LINE : limit;
    if (size > limit) [parts, oversized] = [[], true];
  }

  function end(): void {
    const text = decode(Buffer.concat(parts), platform);
    const longest = text.startsWith(CORE_DIAGNOSTIC_PREFIX) ? MAX_CORE_LINE : MAX_LINE;
    take(oversized || text.length > longest ? OVERSIZED : text);
    [parts, size, limit, oversized] = [[], 0, 4 * MAX_LINE, false];
  }

  return {
    push(chunk: Buffer): void {
      let start = 0;
      for (let at = chunk.indexOf(10); at >= 0; at = chunk.indexOf(10, start)) {
        collect(chunk.subarray(start, at));
        end();
        start = at + 1;
      }
      // A copy: the rest of the chunk would stay in memory with its last piece.
      collect(Buffer.from(chunk.subarray(start)));
    },
    /** Ends a line that the stream left open. */
    flush(): void {
      if (size > 0) end();
    },
  };
}

/** Windows programs write UTF-8 or the system's Chinese code page. */
function decode(line: Buffer, platform: NodeJS.Platform): string {
  if (platform !== 'win32') return line.toString('utf8');
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(line);
  } catch {
    return new TextDecoder('gb18030').decode(line);
  }
}
