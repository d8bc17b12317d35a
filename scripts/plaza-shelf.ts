/** The marketplace's files as a mirror has them, made of a folder of skills. */
import { createHash } from 'node:crypto';
import { readdir, readFile } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { gzipSync } from 'node:zlib';
import { load } from 'js-yaml';
import { fieldsOf } from '../src/shared/record.ts';
import { type Packed, packTar } from './pack.ts';

export const PLAZA_SKILLS = join(import.meta.dirname, '../peers/plaza');

/** By their paths below `base`. Read anew each time, so that a raised version in `shelf` is offered as an update. */
export async function plazaFiles(base: string, shelf = PLAZA_SKILLS): Promise<Map<string, Buffer | string>> {
  // The keys are paths without `base`; only the index carries full addresses. For version 1.2.0 of
  // a skill `notes`, the key is `packages/notes-1.2.0.tar.gz`, and its `url` is `base`, a slash
  // and that key.
  const files = new Map<string, Buffer | string>();
  const entries = [];
  const skills = (await readdir(shelf, { withFileTypes: true })).filter((entry) => entry.isDirectory());
  // Sorted, because the order in which a folder is read is not the same everywhere.
  for (const name of skills.map((entry) => entry.name).sort()) {
    const facts = await skillFacts(join(shelf, name), name);
    const archive = gzipSync(await packTar(await skillEntries(join(shelf, name), facts)));
    const path = `packages/${name}-${facts.version}.tar.gz`;
    files.set(path, archive);
    // The digest is of the compressed archive, the very bytes that are served.
    entries.push({ ...facts, url: `${base}/${path}`, sha256: createHash('sha256').update(archive).digest('hex') });
  }
  return files.set('index.json', JSON.stringify({ entries }));
}

async function skillFacts(folder: string, name: string) {
  // A missing file counts as an empty one.
  const text = await readFile(join(folder, 'SKILL.md'), 'utf8').catch(() => '');
  const { version, display_name, publisher, description } = fieldsOf(load(/^---\n(.*?)\n---/s.exec(text)?.[1] ?? ''));
  // The version becomes part of a file name, so it starts with a digit and holds no slash. An
  // absent one turns into the word "undefined" and fails here. YAML reads an unquoted 1.10 as a
  // number, which comes out as 1.1.
  if (!/^\d[\w.+-]*$/.test(`${version}`)) throw new Error(`${folder}/SKILL.md names no version.`);
  return { name, version: `${version}`, displayName: display_name, publisher, description };
}

async function skillEntries(folder: string, facts: Awaited<ReturnType<typeof skillFacts>>): Promise<Packed[]> {
  const manifest = JSON.stringify({ ...facts, skills: [facts.name] });
  const entries: Packed[] = [{ name: 'quorvel-bundle.json', content: manifest }];
  const found = await readdir(folder, { recursive: true, withFileTypes: true });
  for (const file of found.filter((entry) => entry.isFile())) {
    const path = join(file.parentPath, file.name);
    // Names in the archive have forward slashes on Windows too.
    const name = ['skills', facts.name, ...relative(folder, path).split(sep)].join('/');
    entries.push({ name, content: await readFile(path) });
  }
  // Puts the manifest first, since "quorvel-bundle.json" sorts before "skills/".
  return entries.sort((a, b) => (a.name < b.name ? -1 : 1));
}
