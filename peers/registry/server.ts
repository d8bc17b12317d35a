/** Stands in for the public registry, on loopback. An unpackaged application finds it by `QUORVEL_REGISTRY_URL`. */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { createMcpServer } from '../mcp/server.ts';
import { registryFiles } from './files.ts';

/** `files` may be changed while it serves. */
export async function serveRegistry(port = 0) {
  const hosted = createMcpServer();
  const server = createServer((request, response) => {
    const { url = '' } = request;
    if (url === '/mcp') return hosted.emit('request', request, response);
    const tree = Object.keys(files).map((path) => ({ path, type: 'blob' }));
    const topmost = tree.filter(({ path }) => !path.includes('/'));
    const lists: Record<string, object> = { '/tree': { tree: topmost }, '/tree?recursive=1': { tree } };
    const found = lists[url] ?? files[url.replace(/^\/files\//, '')];
    if (!found) return response.writeHead(404).end();
    response.end(typeof found === 'string' || Buffer.isBuffer(found) ? found : JSON.stringify(found));
  });
  await once(server.listen(port, '127.0.0.1'), 'listening');
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const files = registryFiles(origin);
  return { server, origin, files };
}
