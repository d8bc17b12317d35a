/** With `more`, the bytes may end in the middle of a character, which is left out. */
function decode(encoding: string, bytes: Uint8Array, more: boolean): string | undefined {
  try {
    return new TextDecoder(encoding, { fatal: true }).decode(bytes, { stream: more });
  } catch {
    return undefined; // Not in that encoding.
  }
}

/** UTF-8, or UTF-16 that says so; nothing for bytes in any other encoding. */
export function decodeUnicode(bytes: Uint8Array, more = false): string | undefined {
  const mark = (bytes[0] ?? 0) * 256 + (bytes[1] ?? 0);
  return decode(mark === 0xfffe ? 'utf-16le' : mark === 0xfeff ? 'utf-16be' : 'utf-8', bytes, more);
}

/**
 * A Chinese Windows writes in its own code page, and doesn't say so. The bytes of its common characters are elsewhere
 * pieces of boxes, or two accented letters side by side. Nothing for bytes that aren't in it.
 */
export function decodeChinese(bytes: Uint8Array, more = false): string | undefined {
  return isMostlyCommonChinese(bytes) ? decode('gb18030', bytes, more) : undefined;
}

/** An accented letter and the one behind it are a Chinese character, too, but a rare one. */
function isMostlyCommonChinese(bytes: Uint8Array): boolean {
  let [common, rare] = [0, 0];
  for (let at = 0; at + 1 < bytes.length; at++) {
    const [first = 0, second = 0] = [bytes[at], bytes[at + 1]];
    if (first < 0x81) continue;
    at += second < 0x40 ? 3 : 1; // Few characters take four bytes.
    const isSign = first >= 0xa1 && first <= 0xa9 && second >= 0xa1;
    if (first >= 0xb0 && first <= 0xd7 && second >= 0xa1) common++;
    else if (!isSign) rare++;
  }
  return common > rare;
}

const decodeDamaged = (bytes: Uint8Array, more: boolean) => new TextDecoder().decode(bytes, { stream: more });

/** Whichever of these encodings it is in; nothing for bytes in none of them. */
export function decodeKnown(bytes: Uint8Array, more = false): string | undefined {
  const text = decodeUnicode(bytes, more);
  if (text !== undefined) return text;
  const damaged = decodeDamaged(bytes, more);
  // A few bad bytes in UTF-8 don't make it another encoding, though they might pass for one.
  const isMostlyLost = damaged.replace(/[^\uFFFD]/g, '').length > damaged.replace(/[\0-\x7F\uFFFD]/g, '').length;
  return isMostlyLost ? decodeChinese(bytes, more) : undefined;
}

/** For reading only: what is in no known encoding has signs for what is missing. */
export const decodeReadable = (bytes: Uint8Array, more = false): string =>
  decodeKnown(bytes, more) ?? decodeDamaged(bytes, more);
