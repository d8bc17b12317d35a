import { globSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { packedFiles, packTar } from '../../../scripts/pack.ts';

type Files = Record<string, string>;

export const skillText = (name: string, version = '1.0.0') =>
  `---\nname: ${name}\ndescription: About ${name}\nversion: ${version}\n---\n\nDo ${name}, version ${version}.\n`;

/** A skill called "group/member" is one of a composite skill. */
export function bundleFiles(name: string, version: string, skills: string[], plugins: string[] = []): Files {
  const slugs = [...new Set(skills.map((skill) => skill.split('/')[0]))];
  return Object.fromEntries([
    ['quorvel-bundle.json', JSON.stringify({ name, version, skills: slugs, plugins })],
    ...skills.map((skill) => [`skills/${skill}/SKILL.md`, skillText(skill.split('/').at(-1) ?? '', version)]),
    ...plugins.map((plugin) => [`plugins/${plugin}/plugin.yaml`, `description: The ${plugin} plugin\n`]),
    ...plugins.map((plugin) => [`plugins/${plugin}/__init__.py`, `def register(context):\n    return "${version}"\n`]),
  ]);
}

export async function writeArchive(file: string, files: Files): Promise<string> {
  mkdirSync(join(file, '..'), { recursive: true });
  writeFileSync(file, gzipSync(await packTar(packedFiles(files))));
  return file;
}

/** All that a change of skills may touch in a home, empty folders too. */
export function skillState(home: string): Files {
  const paths = globSync(['{skills,plugins,skill-bundles,.quorvel-bundles,.quorvel-skill-change}/**', 'config.yaml'], {
    cwd: home,
  });
  const content = (path: string) => (statSync(path).isFile() ? readFileSync(path, 'utf8') : '/');
  return Object.fromEntries(paths.sort().map((path) => [path, content(join(home, path))]));
}
