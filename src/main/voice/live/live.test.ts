import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Caller, Port } from '../../../platform/types.ts';
import type { LiveSetup } from '../../../shared/voice/live.ts';
import { invalidateRootEpoch } from '../../roots/index.ts';
import { createLiveCalls } from './calls.ts';
import { createLiveGuard } from './guard.ts';
import { attachLiveOutput, frameOf, proxyAddress } from './output-socket.ts';
import { createLiveCallUsage } from './usage.ts';

const account = { profile: 'default', provider: 'openai', model: 'gpt' };
const setup: LiveSetup = { voice: 'marin', guardNoise: true, speed: 1, history: [] };
const caller = { window: { on: () => () => {} }, document: 1, gone: false } as unknown as Caller;
/**
 * The caller holds for good here, so when a call or grant ends in these tests, something other
 * than hold has ended it.
 */
const access = {
  service: 'http://127.0.0.1:1/v1',
  hold: () => () => true,
  credential: async () => ({ key: 'sk-x', liveModel: 'live', delegationModel: 'gpt' }),
};
const OPENED = { session: { id: 'one' }, transport: { sdp: 'v=0' } };
let home: string;

/**
 * Builds a new Response for each request, because a body can be read only once.
 */
function serviceAnswers(body: unknown, status = 200) {
  const fetch = vi.fn(async () => Response.json(body, { status }));
  vi.stubGlobal('fetch', fetch);
  return fetch;
}

/**
 * Collects what the call posts to its page. Passing in an existing set of calls lets a test dial
 * again after that set has been told to quit.
 */
function dial(more = {}, calls = createLiveCalls({ ...access, proxyFor: async () => 'DIRECT' })) {
  const posted: object[] = [];
  const port: Port = { post: (message) => posted.push(message as object), close: vi.fn() };
  calls.open(caller, port, { offer: 'v=0', account, setup: { ...setup, ...more } });
  return { calls, port, posted };
}

const logged = () => readFileSync(join(home, 'logs/desktop.log'), 'utf8');

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'voice-'));
  vi.stubEnv('OSTREL_HOME', home);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

// In order: a speed above 1.5, a history that is too long, a refusal by the service, an answer
// without sdp, and a delegation of another type.
test.each([
  [{ speed: 1.6 }, OPENED, 200, { error: 'invalidOffer' }],
  [{ history: [{ role: 'user', text: 'x'.repeat(8001) }] }, OPENED, 200, { error: 'invalidOffer' }],
  [{}, {}, 429, { error: 'refused', status: 429 }],
  [{}, { session: { id: 'one' } }, 200, { error: 'noAudio' }],
  [{}, { ...OPENED, session: { id: 'one', delegation: { type: 'realtime' } } }, 200, { error: 'otherDelegation' }],
])(
  'a call that isn’t opened is answered, then stopped, and leaves no record (%#)',
  async (more, body, status, reply) => {
    serviceAnswers(body, status);
    const { posted } = dial(more);
    await expect.poll(() => posted).toEqual([{ reply }, { stopped: 'exchange-failed' }]);
    // The function itself is passed, so the missing file is the proof that nothing was logged.
    expect(logged).toThrow('ENOENT');
  },
);

test('a call goes on without its socket; of several causes the first ends it, after five seconds at most', async () => {
  serviceAnswers(OPENED);
  const { port, posted, calls } = dial();
  await expect.poll(() => posted).toContainEqual({ referenceUnavailable: true });
  // Switched only now, because the poll above needs real time, yet before the finish message, so
  // that the five-second timer is a fake one.
  vi.useFakeTimers();
  port.onMessage?.({ type: 'finish', metrics: { count: -1 } });
  // The root's end and the port's closing arrive while the call is draining, and add no second
  // stop.
  invalidateRootEpoch();
  port.onClose?.();
  vi.advanceTimersByTime(5000);
  calls.finishLiveCallsOnQuit();
  // The page hears the bare reason at once. The log has ":timeout" after it, because the record is
  // written when the timer runs out without word from the service.
  expect(posted.filter((message) => 'stopped' in message)).toEqual([{ stopped: 'renderer-finished' }]);
  expect(logged().match(/"closeReason":".*?"|"status":".*?"/g)).toEqual([
    '"closeReason":"renderer-finished:timeout"',
    '"status":"unavailable"',
  ]);

  // After quitting, a new call gets no message at all and its port is closed.
  const late = dial({}, calls);
  expect([late.posted, vi.mocked(late.port.close).mock.calls.length]).toEqual([[], 1]);
});

test('the socket goes through the system’s proxy, and never past one that it can’t use', async () => {
  const asked: unknown[] = [];
  // Notes what each CONNECT asks for and turns it down. The undefined authorization shows that the
  // key isn't handed to the proxy.
  const proxy = createServer().on('connect', ({ url, headers }, socket) => {
    asked.push([url, headers.authorization]);
    socket.end('HTTP/1.1 502 No\r\n\r\n');
  });
  await once(proxy.listen(0, '127.0.0.1'), 'listening');
  const onUnavailable = vi.fn();
  const output = {
    service: 'https://service.invalid/v1',
    key: 'sk-x',
    sessionId: 'one',
    signal: new AbortController().signal,
    onFrame() {},
    observe() {},
    onUnavailable,
  };
  await attachLiveOutput({
    ...output,
    // The DIRECT after the semicolon must not be tried once the proxy has refused; the socket is
    // reported unavailable instead.
    proxyFor: async () => `PROXY 127.0.0.1:${(proxy.address() as AddressInfo).port}; DIRECT`,
  });
  await expect.poll(() => onUnavailable.mock.calls.length).toBe(1);
  proxy.close();
  expect(asked).toEqual([['service.invalid:443', undefined]]);
  expect(() => proxyAddress('SOCKS5 host:1; DIRECT')).toThrow('unsupported route');
  // An id with a dot or slash is turned away before any address is built from it.
  expect(await attachLiveOutput({ ...output, sessionId: '../x', proxyFor: async () => 'DIRECT' })).toBeUndefined();
});

// A millisecond takes 64 characters, so 2000 of them take 128,000. The others fail singly: 2001 ms
// is too long though its text fits, "=" is outside the permitted characters, and 2 ms would need
// 128.
test.each([
  [2000, 'A'.repeat(128_000), true],
  [2001, 'A'.repeat(128_064), false],
  [1, `${'A'.repeat(63)}=`, false],
  [2, 'A'.repeat(64), false],
])('a frame of %i ms (%#)', (end_ms, delta, taken) => {
  expect(frameOf({ type: 'session.output_audio.delta', start_ms: 0, end_ms, delta }) !== undefined).toBe(taken);
});

test('totals are given only for a call of which everything was seen, and each response counts once', () => {
  const usage = createLiveCallUsage();
  const ends = (id: string, input_tokens: number) =>
    usage.event({
      type: 'response.event',
      delegation_id: id,
      event: { type: 'response.completed', response: { id, usage: { input_tokens } } },
    });
  ends('a', 10);
  // The repeat is ignored: the first count of 10 stands.
  ends('a', 99);
  // Has no response yet, so the total is withheld even after the session closes; only the observed
  // 10 is shown.
  usage.event({ type: 'session.delegation.created', delegation: { id: 'b', target: 'responses' } });
  usage.event({ type: 'session.closed', usage: { seconds: 4 } });
  expect(usage.snapshot()).toMatchObject({
    unlinkedDelegations: 1,
    observedInputTokens: 10,
    inputTokens: null,
    liveSeconds: 4,
  });
  // Links b to its response, which makes the input complete at 10 + 5. No output was ever
  // reported, so that total stays null.
  ends('b', 5);
  expect(usage.snapshot()).toMatchObject({ inputTokens: 15, outputTokens: null, responseUsageComplete: false });
});

test('the guard judges only within the grant that the user gave', async () => {
  const fetch = serviceAnswers({ choices: [{ message: { content: ' ALLOW\n' } }] });
  // The user declines once and then agrees each time, so the first begin yields no token.
  const confirm = vi.fn().mockResolvedValueOnce(false).mockResolvedValue(true);
  const guard = createLiveGuard({ ...access, isolatedLiveCandidate: () => true, confirm });
  const begin = async () => (await guard.begin(caller, account)) ?? '';
  const review = (token: string, bytes = 2, named = account, from = caller) =>
    guard.review(from, named, token, new ArrayBuffer(bytes), '');
  expect(await begin()).toBe('');

  const [older, token] = [await begin(), await begin()];
  // In order: a replaced grant's token, an odd number of bytes, a segment that is even but too
  // long, another provider, and the same window with another document. None of them may reach the
  // service.
  const refused = [
    await review(older),
    await review(token, 3),
    await review(token, 48_000 * 32 + 2),
    await review(token, 2, { ...account, provider: 'other' }),
    await review(token, 2, account, { ...caller, document: 2 }),
  ];
  expect([new Set(refused), fetch.mock.calls]).toEqual([new Set(['unavailable']), []]);
  expect(await Promise.all([review(token), review(token)])).toEqual(['allow', 'unavailable']);
  // Fifty-nine more make sixty with the one allowed above; the one turned away as busy wasn't
  // counted. The next meets the limit without a request.
  for (let call = 1; call < 60; call++) await review(token);
  expect([await review(token), fetch.mock.calls.length]).toEqual(['limit', 60]);

  const next = await begin();
  // Not awaited, so the root goes while the review is still under way and its grant is ended
  // beneath it.
  const outstanding = review(next);
  invalidateRootEpoch();
  expect(await outstanding).toBe('unavailable');
});
