/** The marketplace's files as a mirror has them, made of the skills in `peers/plaza`. */
import { createHash } from 'node:crypto';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { packedFiles, packTar } from './pack.ts';

export const PLAZA_SKILLS = join(import.meta.dirname, '../peers/plaza');

/** By their paths below `base`. Read anew each time, so that a raised version in `shelf` is offered as an update. */
export async function plazaFiles(base: string, shelf = PLAZA_SKILLS): Promise<Map<string, Buffer | string>> {
  const files = new Map<string, Buffer | string>();
  const entries = [];
  for (const name of (await readdir(shelf)).sort()) {
    const text = await readFile(join(shelf, name, 'SKILL.md'), 'utf8');
    const field = (key: string) => new RegExp(`^${key}: (.+)$`, 'm').exec(text)?.[1];
    const facts = {
      name,
      version: field('version'),
      displayName: field('display_name'),
      publisher: field('publisher'),
      description: field('description'),
    };
    const manifest = JSON.stringify({ ...facts, skills: [name] });
    const archive = gzipSync(
      await packTar(packedFiles({ 'quorvel-bundle.json': manifest, [`skills/${name}/SKILL.md`]: text })),
    );
    const path = `packages/${name}-${facts.version}.tar.gz`;
    files.set(path, archive);
    entries.push({ ...facts, url: `${base}/${path}`, sha256: createHash('sha256').update(archive).digest('hex') });
  }
  return files.set('index.json', JSON.stringify({ entries }));
}
