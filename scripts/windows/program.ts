/** Offsets in a program for Windows, from where its second header begins. */
const [KIND, CHECKSUM, SUBSYSTEM, CERTIFICATE] = [0, 64, 68, 144];
const FOR_64_BIT = 0x20b;
const WITH_WINDOWS = 2;

/**
 * Node's program is one for the console, and Windows would open a black window for it. This answers the same program
 * without, and without its signature, which the change voids.
 */
export function withoutConsole(program: Buffer): Buffer {
  const changed = Buffer.from(program);
  const start = changed.readUInt32LE(0x3c);
  const header = start + 24;
  if (changed.toString('latin1', start, start + 4) !== 'PE\0\0' || changed.readUInt16LE(header + KIND) !== FOR_64_BIT)
    throw new Error('This is no 64-bit program for Windows.');
  const signature = changed.readUInt32LE(header + CERTIFICATE);
  changed.writeUInt16LE(WITH_WINDOWS, header + SUBSYSTEM);
  changed.fill(0, header + CHECKSUM, header + CHECKSUM + 4);
  changed.fill(0, header + CERTIFICATE, header + CERTIFICATE + 8);
  return signature ? changed.subarray(0, signature) : changed; // it stands at the end
}

const [MISSING, PRESENT] = ['VCRUNTIME140.dll\0', 'ucrtbase.dll'].map((name) => Buffer.from(name, 'latin1')) as [
  Buffer,
  Buffer,
];

/**
 * The keyring's module takes eight functions from a library that Windows doesn't bring. One that is in every Windows 10
 * has them too, so the module is told to look there.
 */
export function withSystemLibrary(module: Buffer): Buffer {
  const at = module.indexOf(MISSING);
  if (at < 0) return module;
  const changed = Buffer.from(module);
  changed.fill(0, at, at + MISSING.length);
  PRESENT.copy(changed, at);
  return changed;
}
