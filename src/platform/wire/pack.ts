/**
 * Values as text, the way both processes exchange them: JSON, but absent values, bytes and non-finite numbers
 * arrive as what they were. A value that would arrive as something else is refused.
 */
const MARK = '$';

/**
 * `record` is for a plain object that has a `$` key itself. Its entries cross as pairs, so that
 * `decode` doesn't take it for a mark: `{ $: 5 }` becomes `{"$":"record","v":[["$",5]]}`.
 */
type Marked =
  { $: 'absent' } | { $: 'bytes' | 'buffer' | 'number'; v: string } | { $: 'record'; v: [string, unknown][] };

export function pack(value: unknown): string {
  return JSON.stringify(encode(value));
}

export function unpack(text: string): unknown {
  const value = JSON.parse(text);
  // `JSON.stringify` writes no blanks and the mark comes first, so each mark shows up as exactly
  // this text. Inside a string its quotes would be escaped, and no match.
  return text.includes(`{"${MARK}":`) ? decode(value) : value;
}

/** Copies only what holds something that JSON can't say, so that large plain lists stay cheap. */
function encode(value: unknown): unknown {
  switch (typeof value) {
    case 'undefined':
      return { $: 'absent' } satisfies Marked;
    case 'number':
      return Number.isFinite(value) ? value : ({ $: 'number', v: String(value) } satisfies Marked);
    case 'function':
    case 'symbol':
    case 'bigint':
      throw new TypeError(`A ${typeof value} can't be sent to another process`);
    case 'object':
      return value === null ? null : encodeObject(value);
    default:
      return value;
  }
}

function encodeObject(value: object): unknown {
  // This has to stand before the check for views below, which a `Uint8Array` would meet too.
  if (value instanceof Uint8Array) return { $: 'bytes', v: value.toBase64() } satisfies Marked;
  if (value instanceof ArrayBuffer) return { $: 'buffer', v: new Uint8Array(value).toBase64() } satisfies Marked;
  if (ArrayBuffer.isView(value) || value instanceof Map || value instanceof Set) {
    throw new TypeError(`A ${value.constructor.name} can't be sent to another process`);
  }
  if (Array.isArray(value)) {
    let copy: unknown[] | undefined;
    // By index, because that also visits holes: `[1, , 3]` gets an `absent` in the middle, where
    // JSON would write null.
    for (let i = 0; i < value.length; i++) {
      const item = encode(value[i]);
      if (item === value[i]) continue;
      copy ??= value.slice();
      copy[i] = item;
    }
    return copy ?? value;
  }
  if (MARK in value) {
    return { $: 'record', v: Object.entries(value).map(([key, item]) => [key, encode(item)]) } satisfies Marked;
  }
  let copy: Record<string, unknown> | undefined;
  for (const [key, item] of Object.entries(value)) {
    const encoded = encode(item);
    // An item that needs nothing comes back as itself, so identity tells whether a copy is due.
    // The caller's object is never written to.
    if (encoded === item) continue;
    copy ??= { ...value };
    copy[key] = encoded;
  }
  return copy ?? value;
}

// biome-ignore lint/suspicious/noExplicitAny: whatever JSON held.
function decode(value: any): unknown {
  if (value === null || typeof value !== 'object') return value;
  if (!Array.isArray(value) && MARK in value) return decodeMarked(value as Marked);
  // Writes into the tree that `JSON.parse` has just built and nobody else holds. An `absent` item
  // keeps its key, with the value undefined.
  for (const key in value) value[key] = decode(value[key]);
  return value;
}

function decodeMarked(value: Marked): unknown {
  switch (value.$) {
    case 'absent':
      return undefined;
    case 'bytes':
      return Uint8Array.fromBase64(value.v);
    case 'buffer':
      return Uint8Array.fromBase64(value.v).buffer;
    case 'number':
      return Number(value.v);
    case 'record':
      return Object.fromEntries(value.v.map(([key, item]) => [key, decode(item)]));
  }
}
