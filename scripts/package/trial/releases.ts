/** The maker's side: versions of the online edition, with a key and two mirrors of the trial's own. */
import { generateKeyPairSync } from 'node:crypto';
import { cpSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { buildApplication, buildInto } from '../../build.ts';
import { serveMirrors } from '../../engine-mirrors.ts';
import { type EngineRelease, layOutRelease } from '../../engine-release.ts';
import { makePackage as makeDebianPackage } from '../debian.ts';
import { writeUpdateFeed } from '../feed.ts';

export const NOTICE = 'Maintenance tonight';

const newKeys = () =>
  generateKeyPairSync('ed25519', {
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
    publicKeyEncoding: { type: 'spki', format: 'pem' },
  });

function editJson(file: string, changes: object): void {
  writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file, 'utf8')), ...changes }));
}

export type Maker = Awaited<ReturnType<typeof createMaker>>;

/** `release` is the engine that all its versions are made for, `makePackage` packs a built application and its code. */
export async function createMaker(folder: string, release: EngineRelease, makePackage = makeDebianPackage) {
  const [application, code, updates] = [join(folder, 'online'), join(folder, 'code'), join(folder, 'updates')];
  cpSync(await buildApplication('online'), application, { recursive: true });
  // As in a real next version, no file that loads late has its old name.
  await buildInto(code, { assetsDir: 'next-assets' });
  const keys = newKeys();
  await serveMirrors(join(application, 'resources'), folder);
  layOutRelease(release, join(application, 'resources'), false);
  editJson(join(application, 'resources/engine-release.json'), { updateKey: keys.publicKey, ref: release.ref });
  writeFileSync(join(folder, 'announcements.json'), JSON.stringify({ announcements: [{ id: 'one', text: NOTICE }] }));
  mkdirSync(updates);

  /** Puts that version on the second mirror, without offering it. Answers its path. */
  function pack(version: string): string {
    editJson(join(application, 'package.json'), { version });
    return makePackage(application, updates, code);
  }

  const offer = (file: string, { privateKey, publicKey } = keys) => writeUpdateFeed(file, '', privateKey, publicKey);

  return {
    pack,
    offer,
    forgeOffer: (file: string) => offer(file, newKeys()),
  };
}
