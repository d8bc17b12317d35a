/**
 * The maker's two mirrors, the first of them broken: the engine for the online distribution, the marketplace, notices and updates.
 *
 *     node scripts/engine-mirrors.ts [dist/online/resources] [dist/packages]        until Ctrl+C
 */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { engineRelease, onlineInstaller } from './engine-payload.ts';
import { plazaFiles } from './plaza-shelf.ts';

/** Answers what `find` has for a path, and fails for everything else. */
async function serve(find: (path: string, address: string) => Promise<string | Buffer | undefined>) {
  const server = createServer(async ({ url = '' }, response) => {
    const content = await find(url, address).catch(console.error);
    response.writeHead(content ? 200 : 503).end(content ?? '');
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address: string = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return { server, address };
}

/** Serves the skills in `shelf`. `base` is for `QUORVEL_PLAZA_BASE`. */
export async function servePlaza(shelf?: string): Promise<{ server: Server; base: string }> {
  const { server, address } = await serve(async (path, at) =>
    (await plazaFiles(`${at}/second/plaza`, shelf)).get(path.replace('/second/plaza/', '')),
  );
  return { server, base: `${address}/second/plaza` };
}

/** Serves this checkout's engine, and tells the build in `resources` where it is and what it must look like. `published` may hold `announcements.json` and `updates/`. */
export async function serveMirrors(resources: string, published?: string): Promise<Server> {
  const [installer, settings] = await Promise.all([onlineInstaller(), engineRelease()]);
  const { server, address } = await serve(async (path, at) => {
    if (path === `/second/releases/${settings.ref}/install.sh`) return installer;
    const [, name] = /^\/second\/(announcements\.json|updates\/\w[\w.+~-]*)$/.exec(path) ?? [];
    if (name) return published && existsSync(join(published, name)) ? readFile(join(published, name)) : undefined;
    return (await plazaFiles(`${at}/second/plaza`)).get(path.replace('/second/plaza/', ''));
  });
  const mirrors = [`${address}/first`, `${address}/second`];
  const installerSha256 = { 'install.sh': createHash('sha256').update(installer).digest('hex') };
  await mkdir(resources, { recursive: true });
  await writeFile(join(resources, 'engine-release.json'), JSON.stringify({ ...settings, mirrors, installerSha256 }));
  return server;
}

if (import.meta.main)
  await serveMirrors(process.argv[2] ?? join(import.meta.dirname, '../dist/online/resources'), process.argv[3]);
