/** Stands in for the public registry, on loopback. An unpackaged application finds it by `QUORVEL_REGISTRY_URL`. */
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { createMcpServer } from '../mcp/server.ts';
import { registryFiles } from './files.ts';

/** `origin` is where it will answer; `files` may be changed while it does. */
export function createRegistry(origin: string) {
  const hosted = createMcpServer();
  const files = registryFiles(origin);
  const answer: RequestListener = (request, response) => {
    const { url = '' } = request;
    if (url === '/mcp') return hosted.emit('request', request, response);
    const tree = Object.keys(files).map((path) => ({ path, type: 'blob' }));
    const topmost = tree.filter(({ path }) => !path.includes('/'));
    const lists: Record<string, object> = { '/tree': { tree: topmost }, '/tree?recursive=1': { tree } };
    const found = lists[url] ?? files[url.replace(/^\/files\//, '')];
    if (!found) return response.writeHead(404).end();
    response.end(typeof found === 'string' || Buffer.isBuffer(found) ? found : JSON.stringify(found));
  };
  return { answer, files };
}

export async function serveRegistry() {
  const server = createServer();
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const { answer, files } = createRegistry(origin);
  server.on('request', answer);
  return { server, origin, files };
}
