/** For each mirror a folder with all that it gives away, to be copied there. */
import { copyFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { publishRelease } from '../engine-publication.ts';
import { plazaFiles } from '../plaza-shelf.ts';
import { writeUpdateFeed } from './feed.ts';
import type { Order } from './order.ts';

/** Named after its address. What lies there from earlier runs stays: a package for another system may rely on it. */
const folderOf = (mirror: string) =>
  mirror
    .replace(/^https?:\/\//, '')
    .replace(/\W*$/, '')
    .replace(/[^\w.-]+/g, '_');

function write(file: string, content: string | Buffer): void {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
}

/**
 * Fills the folders with all but the package. Answers them, the digest of the engine's installer in them, and the names of
 * the files that are empty, since they were never given: the mirror may have its own.
 */
export async function prepareMirrors({ settings, release, installer, skills, announcements }: Order, below: string) {
  const folders = settings.mirrors.map((mirror) => join(below, folderOf(mirror)));
  const installerSha256 = await publishRelease(release, settings.mirrors, folders, [installer]);
  const notGiven: [name: string, nothing: string][] = [];
  if (!skills) notGiven.push(['plaza/index.json', '{"entries":[]}']);
  if (!announcements) notGiven.push(['announcements.json', '{"announcements":[]}']);
  for (const [index, folder] of folders.entries()) {
    const base = `${settings.mirrors[index]?.replace(/\/+$/, '')}/plaza`;
    const shelf = skills ? await plazaFiles(base, skills) : [];
    for (const [path, content] of shelf) write(join(folder, 'plaza', path), content);
    if (announcements) write(join(folder, 'announcements.json'), announcements);
    for (const [name, nothing] of notGiven) if (!existsSync(join(folder, name))) write(join(folder, name), nothing);
  }
  const isEmpty = ([name, nothing]: [string, string]) =>
    folders.some((folder) => readFileSync(join(folder, name), 'utf8') === nothing);
  return { folders, installerSha256, empty: notGiven.filter(isEmpty).map(([name]) => name) };
}

/** Offers the package on each mirror to the applications that are installed. */
export function offerUpdate(file: string, folders: string[], { update, settings }: Order): void {
  if (!update) return;
  for (const folder of folders) {
    const offered = join(folder, 'updates', basename(file));
    mkdirSync(dirname(offered), { recursive: true });
    copyFileSync(file, offered);
    writeUpdateFeed(offered, update.notes, update.key, settings.updateKey);
  }
}
