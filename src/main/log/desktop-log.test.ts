import { mkdtempSync, readFileSync, rmSync, statSync, truncateSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { appendDesktopLog, installDesktopLogCapture } from './desktop-log.ts';
import { maskSecrets } from './mask-secrets.ts';

const folder = mkdtempSync(join(tmpdir(), 'quorvel-log-'));
const home = join(folder, 'home');
afterEach(() => rmSync(folder, { recursive: true, force: true }));

test.each([
  ["WebSocket connection to 'ws://127.0.0.1:9/api/ws?token=s3cr3t&x=1' failed", 's3cr3t'],
  ['Authorization: Bearer abc.def-123', 'abc.def'],
  ['openai said: invalid key sk-proj-1234567890', '1234567890'],
  ['{"api_key": "verysecret"}', 'verysecret'],
  ['refused gsk_0123456789abcdefXYZ', '0123456789'],
  ['git clone with ghp_abcdefghijklmnop', 'abcdefgh'],
  ['Authorization: Basic YWRhOmxvdmU=', 'YWRh'],
  ['{"accessToken": "short"}', 'short'],
  ['Incorrect API key provided: 9f8e7d6c5b4a39281706f5e4.', '9f8e7d'],
  ["The token '9f8e7d6c5b4a39281706f5e4' has expired", '9f8e7d'],
  ['API_SERVER_KEY=0123456789abcdef', '0123456789abcdef'],
  ["{ password: 'my first pet' }", 'pet'],
  ['password:\n  correcthorse', 'correct'],
  ['proxy http://ada:lovelace@10.0.0.1:3128 refused', 'lovelace'],
])('a secret is masked: %s', (line, secret) => {
  expect(maskSecrets(line)).not.toContain(secret);
});

test.each([
  '[MAIN START] {"stage":"ready-enter","elapsedMs":12} tokens used: 1200',
  'secret_sources:\n  onepassword:\n    enabled: false',
])('ordinary text stays as it is: %s', (text) => {
  expect(maskSecrets(text)).toBe(text);
});

test('the log is private, masked, and moves aside when it is full', () => {
  const file = join(home, 'logs/desktop.log');
  appendDesktopLog('warn', ['[dashboard]', { url: 'ws://127.0.0.1/?token=abcdef' }], home);
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(statSync(home).mode & 0o777).toBe(0o700);
  expect(readFileSync(file, 'utf8')).toMatch(/warn \[dashboard\].*token=\*\*\*/);

  appendDesktopLog('error', ['x'.repeat(5 * 1024 * 1024)], home);
  expect(statSync(file).size).toBeLessThan(100_000);
  truncateSync(file, 5 * 1024 * 1024);
  appendDesktopLog('info', ['[next]'], home);
  expect(readFileSync(file, 'utf8')).toMatch(/^\S+ info \[next\]\n$/);
});

test('what goes to the terminal is masked too, errors included', () => {
  const error = vi.fn();
  const terminal: Console = Object.assign(Object.create(console), { error });
  installDesktopLogCapture(terminal);
  terminal.error('[dashboard]', new Error('ws://127.0.0.1/?token=abcdef'));
  expect(error).toHaveBeenCalledWith('[dashboard]', expect.stringContaining('token=***'));
});
