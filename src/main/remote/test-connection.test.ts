import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, expect, test } from 'vitest';
import type { ConnectionConfig } from '../../shared/engine/connection.ts';
import { testRemoteConnection } from './test-connection.ts';

const asked: (string | undefined)[] = [];
const server = createServer((request, response) => {
  asked.push(`${request.url} ${request.headers.authorization ?? ''}`.trim());
  response.writeHead(request.url?.startsWith('/gone') ? 302 : 200, { location: '/health' }).end('{}');
}).listen(0, '127.0.0.1');
await new Promise((resolve) => server.once('listening', resolve));
afterAll(() => void server.close());

const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
const saved = (remoteUrl: string) => () => ({ mode: 'remote', remoteUrl, apiKey: 'saved' }) as ConnectionConfig;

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
