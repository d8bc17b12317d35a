/**
 * Two mirrors for trials of the online distribution, the first of them broken.
 *
 *     node scripts/engine-mirrors.ts [dist/online/resources]        until Ctrl+C
 */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdir, writeFile } from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { engineRelease, onlineInstaller } from './engine-payload.ts';

/** Serves this checkout's engine, and tells the build in `resources` where it is and what it must look like. */
export async function serveMirrors(resources: string): Promise<Server> {
  const [installer, settings] = await Promise.all([onlineInstaller(), engineRelease()]);
  const server = createServer(({ url }, response) => {
    if (url === `/second/releases/${settings.ref}/install.sh`) response.end(installer);
    else response.writeHead(503).end();
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const mirrors = [`${address}/first`, `${address}/second`];
  const installerSha256 = { 'install.sh': createHash('sha256').update(installer).digest('hex') };
  await mkdir(resources, { recursive: true });
  await writeFile(join(resources, 'engine-release.json'), JSON.stringify({ ...settings, mirrors, installerSha256 }));
  return server;
}

if (import.meta.main) await serveMirrors(process.argv[2] ?? join(import.meta.dirname, '../dist/online/resources'));
