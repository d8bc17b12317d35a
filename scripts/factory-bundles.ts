/** Packs the skill bundle that every engine home is given, out of `resources/write-skill`. */
import { execFileSync } from 'node:child_process';
import { copyFileSync, readFileSync, renameSync } from 'node:fs';
import { join } from 'node:path';

const SOURCE = join(import.meta.dirname, '../resources/write-skill');

/** Writes the archive, and beside it the manifest by which a start tells without unpacking whether it is needed. */
export function packFactoryBundle(resources: string): void {
  const manifest = join(SOURCE, 'quorvel-bundle.json');
  const { name, version } = JSON.parse(readFileSync(manifest, 'utf8'));
  const archive = `${name}-${version}.tar.gz`;
  // Under another name first, since a running application may be reading it.
  const staged = `${archive}.${process.pid}`;
  const env = { ...process.env, COPYFILE_DISABLE: '1' }; // else macOS adds files of its own
  execFileSync('tar', ['-czf', staged, '-C', SOURCE, 'quorvel-bundle.json', 'skills'], { cwd: resources, env });
  renameSync(join(resources, staged), join(resources, archive));
  copyFileSync(manifest, join(resources, `${name}-manifest.json`));
}
