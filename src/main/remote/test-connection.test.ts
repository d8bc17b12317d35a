/*
 * Checks which address and key `testRemoteConnection` sends, against a local server that notes
 * each request, and what counts as no engine. A last group configures a proxy that notes what it
 * hears, and shows that excepted addresses don't reach it. The tests share the server, its `asked`
 * list and the test home.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, expect, test, vi } from 'vitest';
import type { ConnectionConfig } from '../../shared/engine/connection.ts';
import { followProxy } from '../network/index.ts';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { probeRemoteDashboard } from './chat/probe.ts';
import { testRemoteConnection } from './test-connection.ts';

const home = useTestHome();
/**
 * Path and authorization of each request as one text; without a key the trim leaves just the path.
 */
const asked: (string | undefined)[] = [];
const server = createServer((request, response) => {
  asked.push(`${request.url} ${request.headers.authorization ?? ''}`.trim());
  // The redirect leads to a path that answers 200, so a test that followed it would take `/gone`
  // for an engine.
  response.writeHead(request.url?.startsWith('/gone') ? 302 : 200, { location: '/health' }).end('{}');
}).listen(0, '127.0.0.1');
await new Promise((resolve) => server.once('listening', resolve));
afterAll(() => void server.close());

const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
const saved = (remoteUrl: string) => () => ({ mode: 'remote', remoteUrl, apiKey: 'saved' }) as ConnectionConfig;

// Each row gives the saved configuration, the arguments and the request that must arrive. In the
// first, `/v1` is saved and `/api/` is asked for: both count as the same engine, so the saved key
// goes along to `/health`.
test.each([
  ['the saved key of this address', saved(`${address}/v1`), [`${address}/api/`], '/health Bearer saved'],
  ['no saved key for another address', saved('http://127.0.0.1:1'), [address], '/health'],
  ['an empty key is a key', saved(address), [address, ''], '/health'],
  ['the key that was typed', saved(address), [`${address}/v1/`, 'typed'], '/health Bearer typed'],
  ['the dashboard', saved(''), [`${address}/api/?a#b`, '', 'dashboard'], '/api/health'],
  ['an engine below a path', saved(''), [` ${address}/ada/ `, ''], '/ada/health'],
] as const)('%s', async (_, config, [url, key, transport], request) => {
  expect(await testRemoteConnection(config, url, key, transport)).toBe(true);
  expect(asked.pop()).toBe(request);
});

test.each([
  ['a redirect', `${address}/gone`],
  ['no address', 'atlas'],
  ['another scheme', 'file:///etc/passwd'],
  ['nobody there', 'http://127.0.0.1:1'],
])('%s is no engine', async (_, url) => expect(await testRemoteConnection(saved(''), url)).toBe(false));

test.each(['http://127.0.0.2:1', 'http://engine-7.invalid', 'https://engine-8.invalid'])(
  'the proxy hears nothing of an engine that it excepts: %s',
  async (remoteUrl) => {
    await using proxy = createServer((_, answer) => answer.end('{}'));
    const heard: unknown[] = [];
    proxy.on('request', ({ url }) => heard.push(url));
    // Node reports tunnels and protocol upgrades by events of their own, so listening to `request`
    // alone would miss them.
    for (const way of ['connect', 'upgrade'])
      proxy.on(way, ({ url }, socket) => {
        heard.push(url);
        socket.destroy();
      });
    await once(proxy.listen(0, '127.0.0.1'), 'listening');
    vi.stubEnv('no_proxy', '127.0.0.0/8,engine*');
    home.write('config.yaml', `network: {http_proxy: "http://127.0.0.1:${(proxy.address() as AddressInfo).port}"}\n`);
    await followProxy();
    // How the probe ends doesn't matter here, only whether the proxy heard of it.
    await probeRemoteDashboard({ remoteUrl, apiKey: 'secret', remoteChatTransport: 'auto' }).catch(() => {});
    await testRemoteConnection(saved(''), remoteUrl, 'secret');
    // Copied before the stranger's turn. That address must reach the proxy, which proves that the
    // proxy was in use while the list stayed empty.
    const heardOfIt = [...heard];
    await testRemoteConnection(saved(''), 'http://stranger.invalid', 'secret');
    expect([heardOfIt, heard]).toEqual([[], ['http://stranger.invalid/health']]);
    home.write('config.yaml', '');
    await followProxy();
  },
);
