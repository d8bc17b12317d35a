/*
 * Tries both byte edits of program.ts on small buffers made in memory, so no real program for
 * Windows is needed. A builder fills in just the header fields that the code reads. The tests then
 * compare bytes before and after the edit.
 */
import { expect, test } from 'vitest';
import { withoutConsole, withSystemLibrary } from './program.ts';

const [START, SIGNATURE] = [0x80, 0x200];

/** A console program with its headers, some code and a signature at the end. */
function program(kind = 0x20b): Buffer {
  const bytes = Buffer.alloc(0x240, 'x');
  bytes.writeUInt32LE(START, 0x3c);
  bytes.write('PE\0\0', START, 'latin1');
  bytes.writeUInt16LE(kind, START + 24);
  bytes.writeUInt16LE(3, START + 92);
  // 168 is 24 bytes of first header plus the certificate's offset 144. The cut falls at the value
  // written here, so 0x240 bytes become 0x200.
  bytes.writeUInt32LE(SIGNATURE, START + 168);
  return bytes;
}

test('a program loses its console and its signature, and nothing else', () => {
  const [before, after] = [program(), withoutConsole(program())];
  expect(after).toHaveLength(SIGNATURE);
  expect(after.readUInt16LE(START + 92)).toBe(2);
  const changed = [...after].flatMap((byte, at) => (byte === before[at] ? [] : [at - START]));
  expect(changed.filter((at) => at !== 92).every((at) => (at >= 88 && at < 92) || (at >= 168 && at < 176))).toBe(true);
});

test.each([
  ['a program for 32 bits', program(0x10b)],
  ['no program', Buffer.alloc(0x100)],
])('%s is refused', (_, bytes) => expect(() => withoutConsole(bytes)).toThrow('no 64-bit program'));

test('a module looks for its functions where Windows has them, and keeps its length', () => {
  const module = (library: string) => Buffer.from(`code\0${library}\0KERNEL32.dll\0`, 'latin1');
  // The new name is 12 characters long and the old one 16, so four zeros keep what follows in its
  // place.
  expect(withSystemLibrary(module('VCRUNTIME140.dll'))).toEqual(module('ucrtbase.dll\0\0\0\0'));
  expect(withSystemLibrary(module('other.dll'))).toEqual(module('other.dll'));
});
