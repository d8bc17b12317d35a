import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { expect, onTestFinished, test, vi } from 'vitest';
import { seal } from '../../platform/secrets/seal.ts';
import { recoverLegacyCandidate } from './exchange.ts';
import {
  decodeLegacyFrame,
  encodeLegacyFrame,
  encodeLegacyRequest,
  LEGACY_HELPER_MODE,
  MAX_LEGACY_FRAME,
  parseLegacyResponse,
} from './frames.ts';
import { runLegacySessionHelper } from './helper.ts';
import type { HelperHost } from './helper-host.ts';

const nonce = 'ab'.repeat(16);
const SWITCHES = [LEGACY_HELPER_MODE, '--user-data-dir=/tmp/qv-legacy-session-1'];
const SUBSTITUTE = join(import.meta.dirname, 'helper.fixture.ts');
const sealed = seal(new Uint8Array(32), '{"token":"old-token"}');

const asking = (fields: object) => ({
  readInput: () => Buffer.from(JSON.stringify({ v: 1, nonce, ciphertext: 'AAA=', ...fields })),
});
const opening = (decrypt: () => string, available = true) => ({
  storage: () => ({ available: () => available, decrypt }),
});
const refused = (code: string, echoed = nonce) => ({ v: 1, nonce: echoed, kind: 'error', code: `helper-${code}` });
const damaged = () => JSON.parse('secret');

test.each<[string, Partial<HelperHost>, object]>([
  ['a login', {}, { v: 1, nonce, kind: 'candidate-token', token: 'tök' }],
  ['Linux', { platform: 'linux' }, refused('platform', '')],
  ['a further argument, on Linux', { platform: 'linux', argv: ['q', ...SWITCHES, 'x'] }, refused('input-invalid', '')],
  ['the user’s own folder', { argv: ['q', LEGACY_HELPER_MODE, '--user-data-dir=/me'] }, refused('input-invalid', '')],
  ['a nonce in capitals', asking({ nonce: nonce.toUpperCase() }), refused('input-invalid', '')],
  ['a further key', asking({ w: 1 }), refused('input-invalid', '')],
  ['Base64 without padding', asking({ ciphertext: 'AAA' }), refused('input-invalid')],
  ['a storage that is open already', { isReady: () => true }, refused('too-late')],
  ['no keyring', opening(damaged, false), refused('unavailable')],
  ['another key', opening(damaged), refused('decrypt-failed')],
  ['a text that is no login', opening(() => 'secret'), refused('input-invalid')],
  ['a tab in the token', opening(() => '{"token":"a\\tb"}'), refused('input-invalid')],
])('the helper, given %s', async (_, given, reply) => {
  const [writeOutput, exit] = [vi.fn(), vi.fn()];
  await runLegacySessionHelper({
    platform: 'darwin',
    argv: ['quorvel', ...SWITCHES],
    defaultApp: false,
    isReady: () => false,
    whenReady: async () => {},
    ...asking({}),
    ...opening(() => '{"token":"tök","accountId":"7"}'),
    ...given,
    writeOutput,
    exit,
  });
  expect(decodeLegacyFrame(writeOutput.mock.calls[0]?.[0])).toEqual(reply);
  expect(exit.mock.calls).toEqual([['token' in reply ? 0 : 1]]);
});

const request = encodeLegacyRequest(sealed, nonce);
test.each<readonly [string, string, Buffer, string]>([
  ['a byte after the frame', SUBSTITUTE, Buffer.concat([request, Buffer.of(0)]), 'input-invalid'],
  ['a frame that is cut short', SUBSTITUTE, request.subarray(0, -1), 'input-invalid'],
  ['a length beyond the limit', SUBSTITUTE, Buffer.of(0, 1, 128, 1), 'input-invalid'],
  ...(process.platform === 'darwin'
    ? []
    : [['the application itself, off macOS', join(import.meta.dirname, '../main.ts'), request, 'platform'] as const]),
])('on real pipes: %s', async (_, program, input, code) => {
  const child = spawn(process.execPath, [program, ...SWITCHES], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
  });
  (child.stdio[3] as Writable).on('error', () => {}).end(input); // it may refuse before it reads
  const [reply, [exitCode]] = await Promise.all([buffer(child.stdio[4] as Readable), once(child, 'exit')]);
  expect([decodeLegacyFrame(reply), exitCode]).toEqual([refused(code, ''), 1]);
});

test.each([
  ['another nonce', { nonce: 'cd'.repeat(16), kind: 'candidate-token', token: 't' }],
  ['a further key', { kind: 'candidate-token', token: 't', code: 'helper-platform' }],
  ['a blank in the token', { kind: 'candidate-token', token: 'a b' }],
  ['a code that is not the helper’s', { kind: 'error', code: 'helper-timeout' }],
])('a reply with %s is not believed', (_, fields) => {
  const reply = encodeLegacyFrame({ v: 1, nonce, ...fields });
  expect(parseLegacyResponse(reply, nonce)).toEqual({ kind: 'error', code: 'helper-output-invalid' });
});

const script = (text: string) => ({ words: ['-e', text, '--'] });
const STUBBORN = `process.on('SIGTERM', () => {}); setInterval(() => {}, 1000);`;
const READS = `fs.readFileSync(3);`;

test.each([
  ['opens the login', { words: [SUBSTITUTE] }, { token: 'old-token' }],
  ['hangs, and ignores the request to end', { ...script(STUBBORN), timeoutMs: 1000 }, { code: 'helper-timeout' }],
  [
    'says too much',
    script(`${READS} fs.writeSync(4, Buffer.alloc(${MAX_LEGACY_FRAME + 5})); ${STUBBORN}`),
    { code: 'helper-output-invalid' },
  ],
  [
    'ends well only without our secrets',
    script(`${READS} process.exit(process.env.A_KEY ? 0 : 1)`),
    { code: 'helper-exit-failed' },
  ],
  ['isn’t there', { executable: '/nonexistent' }, { code: 'helper-launch-failed' }],
])('a helper that %s leaves nothing behind', async (_, given, answer) => {
  const folder = mkdtempSync(join(tmpdir(), 'quorvel-helper-'));
  vi.stubEnv('TMPDIR', folder).stubEnv('A_KEY', 'hush');
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true });
  });
  const helper = { platform: 'darwin' as const, executable: process.execPath, words: [], timeoutMs: 60_000, ...given };
  expect(await recoverLegacyCandidate(sealed, helper)).toMatchObject(answer);
  expect(readdirSync(folder)).toEqual([]);
});
