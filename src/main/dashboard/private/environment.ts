import { delimiter } from 'node:path';
import { injectManagedRuntimeSnapshot } from '../../cloud/index.ts';
import { addCommandSecrets, engineEnvironment, readEnv } from '../../engine-files/index.ts';
import type { EnvironmentSnapshot } from '../../gateway/index.ts';
import { enginePaths, profileHome, profileOrActive } from '../../profile-paths/index.ts';
import { markRootWork } from '../leftover.ts';

/** The environment of an engine process that works for one profile alone, and the credentials that it is given. */
function profileEnvSnapshot(profile?: string): EnvironmentSnapshot {
  const name = profileOrActive(profile);
  const { OSTREL_REPO } = enginePaths;
  const env: NodeJS.ProcessEnv = {
    ...engineEnvironment(),
    OSTREL_HOME: profileHome(name),
    OSTREL_PYTHON_SRC_ROOT: OSTREL_REPO,
    PYTHONUNBUFFERED: '1',
    PYTHONPATH: [OSTREL_REPO, process.env.PYTHONPATH?.trim()].filter(Boolean).join(delimiter),
    ...(name !== 'default' && { OSTREL_PROFILE: name }),
  };
  for (const [key, value] of Object.entries(readEnv(name))) if (value) env[key] = value;
  const given = injectManagedRuntimeSnapshot(env, name);
  addCommandSecrets(env, name);
  return { env, ...given };
}

/** For a command that works for the profile, on a `task` if it has one. Its proxy comes last, as in every environment. */
export const profileCommandEnv = (profile?: string, ...task: string[]): NodeJS.ProcessEnv =>
  markRootWork(profileEnvSnapshot(profile).env, [profileOrActive(profile), ...task]);

/** The same for the private server, which the engine is to know for the desktop's. */
export function privateServerEnvSnapshot(profile?: string): EnvironmentSnapshot {
  const snapshot = profileEnvSnapshot(profile);
  snapshot.env.OSTREL_DESKTOP = '1';
  delete snapshot.env.OSTREL_DESKTOP_TERMINAL;
  return snapshot;
}
