import { cpSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { root } from '../build.ts';

/** What the bundle loads from outside itself, on every system. */
const UNBUNDLED = ['node_modules/ws', 'node_modules/@napi-rs/keyring'];

/**
 * Lays out an installed application in `tree`, but for its runtime: `application` holds manifest and resources, `code`
 * the bundles, and `native` says where in the tree each native package of that system goes. Answers the manifest.
 */
export function layOutApplication(
  tree: string,
  { application, code, type, native }: { application: string; code: string; type: string; native: [string, string][] },
) {
  const copy = (from: string, to: string) => cpSync(from, join(tree, to), { recursive: true, dereference: true });
  for (const name of ['main', 'interface', 'preload.js']) copy(join(code, name), `dist/${name}`);
  for (const path of UNBUNDLED) copy(join(root, path), path);
  for (const [path, folder] of native) copy(folder, path);
  copy(join(application, 'resources'), 'resources');
  writeFileSync(join(tree, 'resources/package-type'), `${type}\n`);
  const manifest = JSON.parse(readFileSync(join(application, 'package.json'), 'utf8'));
  const installed = { ...manifest, type: 'module', quorvelPackaged: true };
  writeFileSync(join(tree, 'package.json'), JSON.stringify(installed, null, 2));
  return manifest;
}
