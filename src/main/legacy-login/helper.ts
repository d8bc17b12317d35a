/** The application as its own helper: it opens one sealed login with a fresh secure storage, answers, and ends. */
import { basename, isAbsolute } from 'node:path';
import { fieldsOf } from '../../shared/record.ts';
import {
  encodeLegacyFrame,
  fitsCipher,
  type HelperError,
  hasExactly,
  isHelperError,
  isNonce,
  LEGACY_HELPER_MODE,
  type LegacyCandidate,
  MAX_LEGACY_CIPHER,
  MAX_LEGACY_FRAME,
  SCRATCH_PREFIX,
  SCRATCH_SWITCH,
  validLegacyToken,
} from './frames.ts';
import { type HelperHost, nativeHost } from './helper-host.ts';

export { isLegacyHelperInvocation } from './frames.ts';

function refuse(code: HelperError = 'helper-input-invalid'): never {
  throw new Error(code);
}

function orRefuse<Value>(code: HelperError, work: () => Value): Value {
  try {
    return work();
  } catch {
    refuse(code); // only the code leaves this process
  }
}

function checkInvocation({ argv, defaultApp, platform }: HelperHost): void {
  const [mode, scratchSwitch, ...more] = argv.slice(defaultApp ? 2 : 1);
  if (mode !== LEGACY_HELPER_MODE || !scratchSwitch?.startsWith(SCRATCH_SWITCH) || more.length > 0) refuse();
  const scratch = scratchSwitch.slice(SCRATCH_SWITCH.length);
  if (!isAbsolute(scratch) || !basename(scratch).startsWith(SCRATCH_PREFIX)) refuse();
  if (platform !== 'darwin') refuse('helper-platform');
}

function parseRequest(body: Buffer): { nonce: string; ciphertext: string } {
  if (body.length > MAX_LEGACY_FRAME) refuse();
  const request = fieldsOf(JSON.parse(body.toString()));
  const { v, nonce, ciphertext } = request;
  if (!hasExactly(request, ['v', 'nonce', 'ciphertext'])) refuse();
  return v === 1 && isNonce(nonce) && typeof ciphertext === 'string' ? { nonce, ciphertext } : refuse();
}

async function openToken(host: HelperHost, ciphertext: string): Promise<string> {
  const cipher = Buffer.from(ciphertext, 'base64');
  if (!fitsCipher(cipher) || cipher.toString('base64') !== ciphertext) refuse();
  if (host.isReady()) refuse('helper-too-late');
  const storage = orRefuse('helper-unavailable', () => host.storage());
  await host.whenReady(); // only the keyring's answer tells whether the storage is available
  if (!orRefuse('helper-unavailable', () => storage.available())) refuse('helper-unavailable');
  const text = orRefuse('helper-decrypt-failed', () => storage.decrypt(cipher));
  if (Buffer.byteLength(text) > MAX_LEGACY_CIPHER) refuse();
  const { token } = fieldsOf(JSON.parse(text));
  return validLegacyToken(token) ? token : refuse();
}

/** Ends the process: with 0 after a token, else with 1. A reply never carries a message, a path or other plain text. */
export async function runLegacySessionHelper(host: HelperHost = nativeHost()): Promise<void> {
  let nonce = '';
  let reply: LegacyCandidate;
  try {
    checkInvocation(host);
    const request = parseRequest(host.readInput());
    nonce = request.nonce;
    reply = { kind: 'candidate-token', token: await openToken(host, request.ciphertext) };
  } catch (error) {
    const { message } = error as Error;
    reply = { kind: 'error', code: isHelperError(message) ? message : 'helper-input-invalid' };
  }
  let code = reply.kind === 'error' ? 1 : 0;
  try {
    host.writeOutput(encodeLegacyFrame({ v: 1, nonce, ...reply }));
  } catch {
    code = 1; // nobody is left to tell
  }
  host.exit(code);
}
