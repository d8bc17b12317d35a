import { execFile } from 'node:child_process';
import {
  engineEnvironment,
  environmentFinisher,
  ostrelCliArgs,
  profileArgs,
  runEngineCommand,
  stripAnsi,
} from '../engine-files/index.ts';
import { canInvokeOstrelCli } from '../install/index.ts';
import { maskSecrets } from '../log/index.ts';
import { HIDDEN_SUBPROCESS_OPTIONS } from '../processes/index.ts';
import { enginePaths, profileOrActive } from '../profile-paths/index.ts';

const LIMIT_MS = 30_000;

/** The engine's own report on itself, or why there is none. */
export async function runOstrelDoctor(profile?: string): Promise<string> {
  if (!canInvokeOstrelCli()) return 'Quorvel is not installed.';
  const { OSTREL_PYTHON, OSTREL_REPO } = enginePaths;
  const finish = await environmentFinisher(profileOrActive(profile));
  const options = {
    ...HIDDEN_SUBPROCESS_OPTIONS,
    cwd: OSTREL_REPO,
    env: finish(engineEnvironment()),
    timeout: LIMIT_MS,
  };
  return new Promise((resolve) => {
    execFile(OSTREL_PYTHON, ostrelCliArgs([...profileArgs(profile), 'doctor']), options, (failure, stdout, stderr) =>
      resolve(failure ? stripAnsi(stderr) || 'Doctor check failed.' : stripAnsi(stdout)),
    ).stdin?.end();
  });
}

/** What support asks for, or why there is none. */
export async function runOstrelDump(profile?: string): Promise<string> {
  if (!canInvokeOstrelCli()) return 'Quorvel is not installed.';
  const { ok, output, error } = await runEngineCommand([...profileArgs(profileOrActive(profile)), 'dump'], {
    timeoutMs: LIMIT_MS,
  });
  return maskSecrets(ok ? output : error);
}
