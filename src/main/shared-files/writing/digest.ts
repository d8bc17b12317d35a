import { createHash } from 'node:crypto';

/** SHA-256 in lower-case hex; nothing for nothing, as for the bytes of a missing file. */
export function digest(content: string | Uint8Array): string;
export function digest(content: string | Uint8Array | undefined): string | undefined;
export function digest(content: string | Uint8Array | undefined): string | undefined {
  return content === undefined ? undefined : createHash('sha256').update(content).digest('hex');
}
