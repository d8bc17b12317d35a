import { fstatSync, readSync, writeSync } from 'node:fs';
import { createKeyringSecrets } from '../../platform/index.ts';
import type { Secrets } from '../../platform/types.ts';
import { LENGTH_BYTES, MAX_LEGACY_FRAME } from './frames.ts';

const [REQUEST_PIPE, REPLY_PIPE] = [3, 4];

/** All that the helper may touch. */
export interface HelperHost {
  platform: NodeJS.Platform;
  argv: string[];
  /** The arguments begin with the executable and the application's path, not with the executable alone. */
  defaultApp: boolean;
  /** The body of the request's frame. */
  readInput(): Buffer;
  writeOutput(frame: Buffer): void;
  isReady(): boolean;
  whenReady(): Promise<void>;
  storage(): Pick<Secrets, 'available' | 'decrypt'>;
  exit(code: number): void;
}

function isPipe(descriptor: number): boolean {
  try {
    const status = fstatSync(descriptor);
    return status.isFIFO() || status.isSocket();
  } catch {
    return false; // not even open
  }
}

/** Blocks: this process has nothing else to do. */
function readExactly(count: number): Buffer {
  const bytes = Buffer.alloc(count);
  for (let have = 0; have < count; ) {
    const got = readSync(REQUEST_PIPE, bytes, have, count - have, null);
    if (got === 0) throw new Error('helper-input-invalid');
    have += got;
  }
  return bytes;
}

function readInput(): Buffer {
  if (!isPipe(REQUEST_PIPE) || !isPipe(REPLY_PIPE)) throw new Error('helper-io-failed');
  const length = readExactly(LENGTH_BYTES).readUInt32BE();
  if (length < 1 || length > MAX_LEGACY_FRAME) throw new Error('helper-input-invalid');
  const body = readExactly(length);
  if (readSync(REQUEST_PIPE, Buffer.alloc(1)) !== 0) throw new Error('helper-input-invalid');
  return body;
}

function writeOutput(frame: Buffer): void {
  // Where nobody handed it in, the number is one of the runtime's own descriptors.
  if (!isPipe(REPLY_PIPE)) throw new Error('helper-io-failed');
  for (let written = 0; written < frame.length; ) written += writeSync(REPLY_PIPE, frame, written);
}

/** Ready means here that the keyring has been asked: the helper starts no browser. */
export function nativeHost(): HelperHost {
  const secrets = createKeyringSecrets();
  return {
    platform: process.platform,
    argv: process.argv,
    defaultApp: true, // a packaged build, too, is the runtime with the path of its first module
    readInput,
    writeOutput,
    isReady: secrets.available,
    whenReady: secrets.open,
    storage: () => secrets,
    exit: process.exit,
  };
}
