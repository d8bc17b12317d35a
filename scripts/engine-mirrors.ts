/**
 * The maker's two mirrors, the first of them broken: the engine for the online distribution, the marketplace, notices and updates.
 *
 *     node scripts/engine-mirrors.ts [dist/online/resources] [dist/packages]        until Ctrl+C
 */
import { once } from 'node:events';
import { existsSync, rmSync } from 'node:fs';
import { mkdir, mkdtemp, readFile, writeFile } from 'node:fs/promises';
import { createServer, type RequestListener, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { BUILD_SETTINGS } from '../src/shared/build-settings.ts';
import { buildEnginePayload } from './engine-payload.ts';
import { publishRelease } from './engine-publication.ts';
import { readRelease } from './engine-release.ts';
import { plazaFiles } from './plaza-shelf.ts';

type Find = (path: string, address: string) => Promise<string | Buffer | undefined>;

/** Answers what `find` has for a path, and fails for everything else. */
const answering =
  (find: Find, address: string): RequestListener =>
  async ({ url = '' }, response) => {
    const content = await find(url, address).catch(console.error);
    response.writeHead(content ? 200 : 503).end(content ?? '');
  };

async function serve(find: Find) {
  const server = createServer();
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  server.on('request', answering(find, address));
  return { server, address };
}

const findInPlaza =
  (shelf?: string): Find =>
  async (path, at) =>
    (await plazaFiles(`${at}/second/plaza`, shelf)).get(path.replace('/second/plaza/', ''));

/** For a server at `address`, whose plaza has the skills in `shelf`. */
export const answerPlaza = (address: string, shelf?: string): RequestListener => answering(findInPlaza(shelf), address);

/** Serves this checkout's engine, and tells the build in `resources` where it is and what it must look like. `published` may hold `announcements.json` and `updates/`. */
export async function serveMirrors(resources: string, published?: string): Promise<Server> {
  const engine = await mkdtemp(join(tmpdir(), 'engine-mirror-'));
  const { server, address } = await serve(async (path, at) => {
    const [, release] = /^\/second\/(releases\/[\w.+-]+\/\w[\w.+-]*)$/.exec(path) ?? [];
    if (release) return readFile(join(engine, release));
    const [, name] = /^\/second\/(announcements\.json|updates\/\w[\w.+~-]*)$/.exec(path) ?? [];
    if (name) return published && existsSync(join(published, name)) ? readFile(join(published, name)) : undefined;
    return findInPlaza()(path, at);
  });
  const remove = () => rmSync(engine, { recursive: true, force: true });
  server.once('close', remove);
  process.once('exit', remove);
  const mirrors = [`${address}/first`, `${address}/second`];
  await buildEnginePayload(join(engine, 'source'));
  const release = readRelease(join(engine, 'source'));
  const installerSha256 = await publishRelease(release, mirrors, [engine]);
  await mkdir(resources, { recursive: true });
  const settings = { ref: release.ref, installerSha256, mirrors, updateKey: BUILD_SETTINGS.updateKey };
  await writeFile(join(resources, 'engine-release.json'), JSON.stringify(settings));
  return server;
}

if (import.meta.main)
  await serveMirrors(process.argv[2] ?? join(import.meta.dirname, '../dist/online/resources'), process.argv[3]);
