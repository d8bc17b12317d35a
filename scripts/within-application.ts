/**
 * Read by the application's own process before its first module: so a checkout's marketplace and registry are there as
 * long as the application is, also after a relaunch. Another checkout's may serve both; these take over when that ends.
 */
import { createServer, type RequestListener } from 'node:http';

/** What answers is loaded when it is first asked, or each start would wait for it. */
function serve(port: number, load: () => Promise<RequestListener>): string {
  let answer: Promise<RequestListener> | undefined;
  const server = createServer(async (request, response) => {
    answer ??= load();
    (await answer)(request, response);
  });
  const listen = () => server.listen(port, '127.0.0.1').unref();
  server.on('error', () => setTimeout(listen, 1000).unref());
  listen();
  return `http://127.0.0.1:${port}`;
}

const registry = serve(
  24097,
  async () => (await import('../peers/registry/server.ts')).createRegistry(registry).answer,
);
const plaza = serve(24096, async () => (await import('./engine-mirrors.ts')).answerPlaza(plaza));
process.env.QUORVEL_REGISTRY_URL ||= registry;
process.env.QUORVEL_PLAZA_BASE ||= `${plaza}/second/plaza`;
