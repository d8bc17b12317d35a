import { createHash, randomBytes } from 'node:crypto';
import { lstatSync, readFileSync, realpathSync } from 'node:fs';
import { join } from 'node:path';

/** What the build knows of the engine that it ships: the files that run before the key is read, and the proof's label. */
export interface EngineStartupFiles {
  label: string;
  files: { path: string; size: number; sha256: string }[];
}

const DESKTOP_INITIATOR_ENV = 'QUORVEL_DESKTOP_INITIATOR_KEY';
/** Any of these could put other code in the place of the engine's. */
const PYTHON_IMPORT_OVERRIDES = ['PYTHONHOME', 'PYTHONPATH', 'PYTHONSAFEPATH', 'PYTHONPYCACHEPREFIX'];

/** Gives the server a key of its own, when its start-up code is exactly the shipped one. Changes `env` in place. */
export function prepareDesktopFirstSubmitLaunch(
  program: string,
  env: NodeJS.ProcessEnv,
  expected: EngineStartupFiles | undefined,
): Buffer | null {
  for (const name of Object.keys(env)) if (name.toUpperCase() === DESKTOP_INITIATOR_ENV) delete env[name];
  const redirected = Object.entries(env).some(
    ([name, value]) => value && PYTHON_IMPORT_OVERRIDES.includes(name.toUpperCase()),
  );
  if (!program || !expected || redirected || !isAsShipped(program, expected.files)) return null;
  const key = randomBytes(32);
  env[DESKTOP_INITIATOR_ENV] = key.toString('hex');
  return key;
}

function isAsShipped(program: string, files: EngineStartupFiles['files']): boolean {
  try {
    const folder = realpathSync(program);
    return files.every(({ path, size, sha256 }) => {
      const file = join(folder, ...path.split('/'));
      const found = lstatSync(file);
      if (!found.isFile() || found.size !== size || realpathSync(file) !== file) return false;
      return createHash('sha256').update(readFileSync(file)).digest('hex') === sha256;
    });
  } catch {
    return false; // a file that can't be read proves nothing
  }
}
