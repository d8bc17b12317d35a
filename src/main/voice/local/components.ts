/** Where the pieces of local speech recognition lie, and whether they are there. */
import { existsSync } from 'node:fs';
import { copyFile, readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fieldsOf } from '../../../shared/record.ts';
import { enginePaths } from '../../profile-paths/index.ts';
import { getArtifactCapabilities } from '../../roots/index.ts';

const LOCAL_STT_SCRIPT_NAME = 'quorvel-sensevoice-stt.py';
const SUPPORTED = ['darwin-arm64', 'darwin-x64', 'linux-arm64', 'linux-x64', 'win32-x64'];
/**
 * The folder names carry the version, so another version of either package doesn't count as
 * installed.
 */
const PACKAGES = ['sherpa_onnx-2.0.1.dist-info', 'sherpa_onnx_core-2.0.1.dist-info'];

export const supported = (platformKey: string) => SUPPORTED.includes(platformKey);
export const recognitionScript = () => join(enginePaths.INSTALL_HOME, LOCAL_STT_SCRIPT_NAME);
export const modelFolder = () => join(enginePaths.INSTALL_HOME, 'models', 'sensevoice');
export const preparationScript = () => join(enginePaths.OSTREL_REPO, 'scripts', 'prepare-online-sensevoice.py');

/**
 * Needs the Python, the script and both model files. Only their existence is checked, not what
 * they hold.
 */
export function recogniserPresent(): boolean {
  const models = ['model.int8.onnx', 'tokens.txt'].map((name) => join(modelFolder(), name));
  return [enginePaths.OSTREL_PYTHON, recognitionScript(), ...models].every((file) => existsSync(file));
}

/** The components that this engine lists for the platform were installed, and its Python still has them. */
export async function previouslyInstalled(platformKey: string): Promise<boolean> {
  const read = async (...path: string[]) => JSON.parse(await readFile(join(...path), 'utf8'));
  try {
    const rows: unknown[] = await read(enginePaths.OSTREL_REPO, 'scripts', 'sensevoice-components.json');
    const row = rows.map(fieldsOf).find(({ platform }) => platform === platformKey);
    // The marker must bear the same hash as the platform's row, so a changed list makes an earlier
    // installation count as absent.
    const marker = await read(enginePaths.INSTALL_HOME, '.voice-components', 'installed.json');
    if (!row || marker.sha256 !== row.sha256) return false;
    const folders = await packageFolders(platformKey);
    // Both packages must lie in the same folder; one under python3.11 and the other under
    // python3.12 isn't enough.
    return folders.some((folder) => PACKAGES.every((name) => existsSync(join(folder, name, 'METADATA'))));
  } catch {
    return false; // missing or half written: not installed
  }
}

/**
 * On Windows the place is fixed. Elsewhere it is named after the Python version, such as
 * lib/python3.11/site-packages, so the folder has to be listed. A missing lib rejects, which
 * previouslyInstalled tells as false.
 */
async function packageFolders(platformKey: string): Promise<string[]> {
  if (platformKey.startsWith('win32')) return [join(enginePaths.OSTREL_VENV, 'Lib', 'site-packages')];
  const lib = join(enginePaths.OSTREL_VENV, 'lib');
  return (await readdir(lib))
    .filter((name) => name.startsWith('python3'))
    .map((name) => join(lib, name, 'site-packages'));
}

/** Offline builds bring the recogniser themselves; online ones get it with the preparation. */
export async function bootstrapQwen(resources: string): Promise<void> {
  // Without the engine's folder there is nothing to equip. A failed copy is only warned of and
  // doesn't reject; if no script is there afterwards, recogniserPresent is false and readiness
  // says "missing".
  if (getArtifactCapabilities().distribution !== 'offline' || !existsSync(enginePaths.OSTREL_REPO)) return;
  await copyFile(join(resources, LOCAL_STT_SCRIPT_NAME), recognitionScript()).catch(() =>
    console.warn('[sensevoice] offline worker installation unavailable'),
  );
}
