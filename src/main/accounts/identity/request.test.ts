import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { gzipSync } from 'node:zlib';
import { afterAll, expect, test, vi } from 'vitest';
import { requestJson } from './request.ts';

const texts: Record<string, string> = {
  '/bills': JSON.stringify({ rows: Array(20_000).fill({ model: 'quorvel-pro', cost: '0.0123' }) }),
  '/bomb': JSON.stringify({ rows: ' '.repeat(16 << 20) }),
};
const server = createServer(({ url = '' }, response) => {
  response.writeHead(200, { 'content-encoding': 'gzip' }).end(gzipSync(texts[url] ?? '', { level: 1 }));
});
await once(server.listen(0, '127.0.0.1'), 'listening');
afterAll(() => void server.close());

test('a few kilobytes from the service can not fill the memory', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const ask = (path: string) =>
    requestJson(`http://127.0.0.1:${(server.address() as AddressInfo).port}`, path, { logTag: '[test]' });
  expect((await ask('/bills')).data?.rows).toHaveLength(20_000);
  expect(await ask('/bomb')).toEqual({ ok: false, status: 0, error: 'network' });
  expect(log).toHaveBeenCalledWith('[test] request failed:', '/bomb', 'reply-too-large');
});
