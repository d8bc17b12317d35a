/** What the application and its helper say to each other: one frame each way, a length and a JSON object. */
import { isRecord } from '../../shared/record.ts';

export const LEGACY_HELPER_MODE = '--quorvel-internal-legacy-session-helper-v1';
export const SCRATCH_SWITCH = '--user-data-dir=';
export const SCRATCH_PREFIX = 'qv-legacy-session-';
export const LENGTH_BYTES = 4;
export const MAX_LEGACY_CIPHER = 64 * 1024;
export const MAX_LEGACY_FRAME = 96 * 1024;
const MAX_LEGACY_TOKEN = 16 * 1024;

const HELPER_ERRORS = [
  'helper-input-invalid',
  'helper-too-late',
  'helper-platform',
  'helper-unavailable',
  'helper-decrypt-failed',
  'helper-io-failed',
] as const;

export type HelperError = (typeof HELPER_ERRORS)[number];
export type ExchangeError =
  | HelperError
  | 'helper-parent-not-ready'
  | 'helper-launch-failed'
  | 'helper-timeout'
  | 'helper-exit-unconfirmed'
  | 'helper-exit-failed'
  | 'helper-output-invalid'
  | 'helper-cleanup-failed';

/** A token that nobody has proved yet, or why there is none. */
export type LegacyCandidate = { kind: 'candidate-token'; token: string } | { kind: 'error'; code: ExchangeError };

export const isLegacyHelperInvocation = (argv: string[]) => argv.includes(LEGACY_HELPER_MODE);
export const isHelperError = (code: unknown): code is HelperError => HELPER_ERRORS.some((known) => known === code);
export const isNonce = (nonce: unknown): nonce is string => typeof nonce === 'string' && /^[0-9a-f]{32}$/.test(nonce);
export const fitsCipher = (bytes: Uint8Array) => bytes.length >= 1 && bytes.length <= MAX_LEGACY_CIPHER;

/** It goes into a header, so it holds no blank and no control character. */
export const validLegacyToken = (token: unknown): token is string =>
  typeof token === 'string' && /^[!-~\u0080-\uffff]+$/.test(token) && Buffer.byteLength(token) <= MAX_LEGACY_TOKEN;

export const hasExactly = (record: object, keys: string[]) =>
  Object.keys(record).length === keys.length && keys.every((key) => Object.hasOwn(record, key));

export function encodeLegacyFrame(value: object): Buffer {
  const body = Buffer.from(JSON.stringify(value));
  if (body.length > MAX_LEGACY_FRAME) throw new Error('helper-input-invalid');
  const length = Buffer.alloc(LENGTH_BYTES);
  length.writeUInt32BE(body.length);
  return Buffer.concat([length, body]);
}

/** Null for anything but exactly one frame. */
export function decodeLegacyFrame(frame: Buffer): Record<string, unknown> | null {
  const length = frame.length - LENGTH_BYTES;
  if (length < 0 || length > MAX_LEGACY_FRAME || frame.readUInt32BE() !== length) return null;
  try {
    const body: unknown = JSON.parse(frame.toString('utf8', LENGTH_BYTES));
    return isRecord(body) ? body : null;
  } catch {
    return null; // the parser's message would quote the text, which may hold a token
  }
}

export function encodeLegacyRequest(cipher: Uint8Array, nonce: string): Buffer {
  if (!fitsCipher(cipher) || !isNonce(nonce)) throw new Error('helper-input-invalid');
  return encodeLegacyFrame({ v: 1, nonce, ciphertext: Buffer.from(cipher).toString('base64') });
}

/** Never throws: whatever isn't exactly a reply to this request is "helper-output-invalid". */
export function parseLegacyResponse(frame: Buffer, nonce: string): LegacyCandidate {
  const reply = decodeLegacyFrame(frame);
  if (reply?.v === 1 && reply.nonce === nonce) {
    const { kind, token, code } = reply;
    const holdsOnly = (key: string) => hasExactly(reply, ['v', 'nonce', 'kind', key]);
    if (kind === 'candidate-token' && holdsOnly('token') && validLegacyToken(token)) return { kind, token };
    if (kind === 'error' && holdsOnly('code') && isHelperError(code)) return { kind, code };
  }
  return { kind: 'error', code: 'helper-output-invalid' };
}
