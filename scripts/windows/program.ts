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
