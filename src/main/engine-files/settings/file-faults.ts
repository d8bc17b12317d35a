/*
 * Gives the faults of the profile's two settings files as values instead of throwing them. Each
 * file is checked on its own through `faultOf`, so a broken one doesn't hide the state of the
 * other.
 */
import { profilePaths } from '../../profile-paths/index.ts';
import { EngineFileError, inYamlFile, parseYaml, settledBytes, sharedText } from '../../shared-files/index.ts';
import { unreadableEnv } from './env-file.ts';

/** What keeps the profile's `config.yaml` and `.env` from being read whole; the readers themselves pass over it. */
export function findFileFaults(profile?: string | null): { config?: EngineFileError; env?: EngineFileError } {
  const { configFile, envFile } = profilePaths(profile);
  // The parsed YAML is dropped, for only an exception counts there; `unreadableEnv` returns its
  // fault.
  return {
    config: faultOf(configFile, (text) => void inYamlFile(configFile, () => parseYaml(text))),
    env: faultOf(envFile, (text) => unreadableEnv(envFile, text)),
  };
}

function faultOf(file: string, check: (text: string) => EngineFileError | undefined): EngineFileError | undefined {
  try {
    const bytes = settledBytes(file);
    return bytes && check(sharedText(bytes, file));
  } catch (error) {
    return error instanceof EngineFileError ? error : new EngineFileError('file-unreadable', { file });
  }
}
