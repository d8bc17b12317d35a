/** The licences of all that a package holds, in one text. */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { root } from '../build.ts';

interface Licensed {
  name: string;
  version: string;
  /** Such as "MIT". */
  identifier?: string;
  text?: string;
}

/** What the bundler says of each of its bundles. */
const LISTS = ['interface/licenses.json', 'main/licenses.json', 'licenses.json'];
/** What it doesn't name: a font, what stays outside the bundles, and what is in a worker's. */
const UNLISTED = ['@fontsource/manrope', 'ws', '@napi-rs/keyring', 'shiki'];
/** Released without a text, and from the same repository as one that has it. */
const SISTERS: Record<string, string> = { 'proxy-agent-negotiate': 'https-proxy-agent' };

/** That of this machine's Node; the package of the one for Windows has none. `setup.mjs` puts it into the first place. */
const NODE = ['', `node_modules/node-${process.platform}-${process.arch}`]
  .map((folder) => join(root, 'node_modules/node', folder, 'LICENSE'))
  .find(existsSync);

/** `code` holds the bundles, `native` names the folders of that system's packages. */
export function licensesOf(code: string, native: string[]): string {
  if (!NODE) throw new Error("Node's licence is missing. Remove the folder node_modules, and start this again.");
  const unlisted = new Set<string>();
  for (const name of UNLISTED) addWithDependencies(name, unlisted);
  const parts: Licensed[] = [
    { name: 'Node.js', version: process.versions.node, text: readFileSync(NODE, 'utf8') },
    ...[...[...unlisted].map(folderOf), ...native].map(licensedIn),
    ...LISTS.flatMap((list): Licensed[] => JSON.parse(readFileSync(join(code, list), 'utf8'))),
  ];
  const byName = new Map(parts.map((part) => [`${part.name} ${part.version}`, part]));
  const texts = [...byName].map(([title, { name, identifier, text }]) => {
    const heading = identifier ? `${title} (${identifier})` : title;
    const license = text || licensedIn(folderOf(SISTERS[name] ?? name)).text;
    if (!license) throw new Error(`The package ${name} comes without the text of its licence.`);
    return `${heading}\n${'='.repeat(heading.length)}\n\n${license.trim()}\n`;
  });
  const about = 'Quorvel is made by the Quorvel authors. It holds the following, each under its own licence.\n';
  return [about, ...texts].join('\n\n');
}

const folderOf = (name: string) => join(root, 'node_modules', name);
const manifestIn = (folder: string) => JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));

function addWithDependencies(name: string, known: Set<string>): void {
  if (known.has(name)) return;
  known.add(name);
  for (const next of Object.keys(manifestIn(folderOf(name)).dependencies ?? {})) addWithDependencies(next, known);
}

function licensedIn(folder: string): Licensed {
  const { name, version, license } = manifestIn(folder);
  const files = readdirSync(folder).filter((file) => /^licen[sc]e/i.test(file));
  const texts = files.map((file) => readFileSync(join(folder, file), 'utf8'));
  return { name, version, identifier: license, text: texts.join('\n') };
}
