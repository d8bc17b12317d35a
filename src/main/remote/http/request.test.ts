/*
 * Checks the way of a request to a remote engine: how its address is built, how replies and broken
 * connections become errors, when the legacy road may be taken, and what is found at connecting.
 * Except for the address table, the tests talk to a scripted engine over real connections, so
 * sockets can be dropped, reused or left silent. Its record of requests proves how often something
 * was sent, which matters most for writes.
 */
import { expect, test } from 'vitest';
import type { RemoteChatTransport } from '../../../shared/engine/connection.ts';
import { shouldUseLegacyRemoteFallback } from '../failure.ts';
import { type Answer, KEY, reply, scriptedEngine } from '../server.fixture.ts';
import { remoteRestApiUrl } from './address.ts';
import { exchange } from './exchange.ts';
import { inspectRemoteConnection } from './inspect.ts';
import { remoteRequestJson } from './request.ts';
import { withRemoteDashboard } from './target.ts';

// Blanks, query, fragment and a trailing `/api/` or `/v1` don't survive. Under `auto` the profile
// `work` becomes the path `/p/work`; under the other two it becomes a query parameter, added after
// those already there.
test.each([
  [' http://far:1/api/?a#b ', 'default', 'auto', 'http://far:1/api/sessions?limit=1'],
  ['https://far/below/v1', 'work', 'auto', 'https://far/p/work/api/sessions?limit=1'],
  ['http://far', 'work', 'dashboard', 'http://far/api/sessions?limit=1&profile=work'],
  ['http://far', 'work', 'legacy', 'http://far/api/sessions?limit=1&profile=work'],
] as const)('the address %s, profile %s, under %s', (remoteUrl, profile, remoteChatTransport, url) => {
  const config = { remoteUrl, apiKey: KEY, profile, remoteChatTransport };
  expect(remoteRestApiUrl(config, '/api/sessions?limit=1').href).toBe(url);
});

const envelope = { version: 1, committed: false, error: { code: 'busy' } };
// The last column says whether the failure permits the legacy road. Only the refused key, as 401
// or 403, forbids it. The two 404s differ in their detail alone: one means a missing route, the
// other a missing session on a route that exists.
test.each<[string, Answer, object, boolean]>([
  ['a refused key', reply(401, ''), { code: 'key-refused' }, false],
  ['a forbidden one', reply(403, ''), { code: 'key-refused' }, false],
  ['a redirect', reply(302, ''), { code: 'redirected' }, true],
  ['a web page', reply(200, '<html>'), { code: 'not-an-engine' }, true],
  ['no such route', reply(404, { detail: 'Not Found' }), { routeAbsent: true }, true],
  ['no such session', reply(404, { detail: 'Session not found' }), { routeAbsent: false }, true],
  ['no such profile', reply(400, { detail: 'Profile not found: work' }), { code: 'unknown-profile' }, true],
  ['the engine’s own code', reply(409, envelope), { statusCode: 409, rejectionCode: 'busy' }, true],
  [
    'a page that repeats the key',
    reply(500, `Bearer ${KEY}`),
    { message: expect.stringContaining('Bearer ***') },
    true,
  ],
  [
    'a full disk there',
    reply(500, 'OperationalError: database or disk is full'),
    { message: expect.stringContaining('engine’s machine') },
    true,
  ],
  [
    'a switch to another protocol',
    (_, response) => void response.writeHead(101, { Connection: 'Upgrade', Upgrade: 'other' }).end(),
    { code: 'not-an-engine' },
    true,
  ],
  ['a proxy without its engine', reply(502, '<html>'), { code: 'unreachable', statusCode: 502 }, true],
  [
    'an engine that is still starting',
    reply(503, { detail: 'Warming up' }),
    { code: 'unreachable', message: expect.stringContaining('Warming up') },
    true,
  ],
  ['silence', () => {}, { code: 'timeout' }, true],
  ['half a reply', (_, response) => void response.write('{', () => response.destroy()), { code: 'unreachable' }, true],
])('%s', async (_, answer, failure, mayFallBack) => {
  // The profile is named for the case whose reply says that `work` wasn't found.
  const { config } = await scriptedEngine(answer, { profile: 'work' });
  // The short timeout lets the silent case end after a second. Catching turns the error into a
  // value, so its fields and its right to fall back can both be checked.
  const error = await remoteRequestJson(config, '/', { timeoutMs: 1000 }).catch((it) => it);
  expect(error).toMatchObject(failure);
  expect(shouldUseLegacyRemoteFallback(error)).toBe(mayFallBack);
});

test('a failure names the machine, not the near end of the tunnel that leads there', async () => {
  const { config } = await scriptedEngine(({ request }) => void request.socket.destroy());
  // The lookahead rejects a message in which the local address follows the machine's name.
  await expect(remoteRequestJson({ ...config, host: 'garden.invalid' }, '/')).rejects.toMatchObject({
    message: expect.stringMatching(/garden\.invalid(?!.*127\.0\.0\.1)/),
  });
});

// The last column is either the value read or the code of the error. `auto` gives up the dashboard
// for an error reply but not for a lost line, although the check above would permit it for an
// unreachable engine: this function is the stricter one.
test.each<[RemoteChatTransport, string, Answer, string]>([
  ['auto', 'an error', reply(500, ''), 'legacy'],
  ['auto', 'a refused key', reply(401, ''), 'key-refused'],
  ['auto', 'a lost line', ({ request }) => void request.socket.destroy(), 'unreachable'],
  ['dashboard', 'an error', reply(500, ''), 'rejected'],
  ['legacy', 'an answer', () => 'engine', 'legacy'],
])('the road under %s after %s', async (remoteChatTransport, _, answer, outcome) => {
  const { config } = await scriptedEngine(answer);
  const read = withRemoteDashboard(
    { remoteChatTransport },
    () => remoteRequestJson(config, '/'),
    () => 'legacy',
  );
  // In the last case the engine would have answered `engine`, so `legacy` shows that its reply
  // wasn't used.
  expect(await read.catch((error) => error.code)).toBe(outcome);
});

test('nothing is sent without a key, and no reply is read beyond its limit', async () => {
  const { config, asked } = await scriptedEngine(() => 'x'.repeat(2000));
  // A key of one blank counts as none, and the empty record below shows that the refusal came
  // before any request.
  await expect(remoteRequestJson({ ...config, apiKey: ' ' }, '/')).rejects.toThrow('API key is not configured');
  expect(asked).toEqual([]);
  // Calls `exchange` directly, where the limit can be set: 2000 characters come against 1000
  // allowed.
  const read = { url: new URL(config.remoteUrl), method: 'GET', headers: {}, timeoutMs: 5000, repeatable: true };
  await expect(exchange({ ...read, maxBytes: 1000 })).rejects.toMatchObject({ code: 'too-large' });
});

test('reads share a connection and survive its end; a write is sent once', async () => {
  // A request is on record before it is answered, so a length of 3 means the third read, whose
  // connection is cut.
  const { config, asked } = await scriptedEngine(({ request }) =>
    asked.length === 3 || request.method === 'POST' ? void request.socket.destroy() : {},
  );
  for (let read = 0; read < 3; read++) await remoteRequestJson(config, '/');
  // The same socket object for both requests proves that the connection was kept open in between.
  expect(asked[1]?.request.socket).toBe(asked[0]?.request.socket);
  await expect(remoteRequestJson(config, '/', { method: 'POST' })).rejects.toMatchObject({ code: 'unreachable' });
  // Three reads make four GETs, because the one that was cut off is repeated unseen by the caller.
  // The POST meets the same end but appears once, as it may have arrived.
  expect(asked.map(({ method }) => method)).toEqual(['GET', 'GET', 'GET', 'GET', 'POST']);
});

/**
 * Says that it is healthy and answers 404 to everything else, the two engine routes included by
 * which such a server is told apart.
 */
const modelServer: Answer = (asked, response) =>
  asked.url.pathname === '/health'
    ? { status: 'ok' }
    : reply(404, { error: { message: 'File Not Found' } })(asked, response);

// A finding can be usable, so that the connection may still be saved, as with a missing key or a
// sign-in. The plain `ok` is told from an engine because a health reply has to be a JSON object.
test.each<[string, string, Answer, object | null]>([
  ['an engine without a dashboard', KEY, () => ({ sessions: [] }), null],
  ['a server that agrees to everything', KEY, () => ({}), { code: 'not-an-engine', usable: false }],
  ['a plain “ok”, without a key', '', reply(200, 'ok'), { code: 'not-an-engine', usable: false }],
  ['a model’s server', KEY, modelServer, { code: 'not-an-engine', usable: false }],
  ['the same, without a key', '', modelServer, { code: 'not-an-engine', usable: false }],
  ['no key', '', () => ({ status: 'ok' }), { code: 'key-missing', usable: true }],
  ['a sign-in', KEY, () => ({ auth_required: true }), { code: 'dashboard-wants-sign-in', usable: true }],
])('at connecting: %s', async (_, apiKey, answer, finding) => {
  const { config } = await scriptedEngine(answer, { apiKey });
  // Null has to match exactly; a finding is compared only in the fields that the table names, so
  // its text is left open.
  expect(await inspectRemoteConnection(config)).toEqual(finding && expect.objectContaining(finding));
});
