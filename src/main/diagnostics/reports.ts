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
export async function runOstrelDoctor(): Promise<string> {
  if (!canInvokeOstrelCli()) return 'Quorvel is not installed.';
  const { OSTREL_PYTHON, OSTREL_REPO } = enginePaths;
  const finish = await environmentFinisher(profileOrActive());
  const options = {
    ...HIDDEN_SUBPROCESS_OPTIONS,
    cwd: OSTREL_REPO,
    env: finish(engineEnvironment()),
    timeout: LIMIT_MS,
  };
  return new Promise((resolve) => {
    execFile(OSTREL_PYTHON, ostrelCliArgs(['doctor']), options, (failure, stdout, stderr) =>
      resolve(failure ? stripAnsi(stderr) || 'Doctor check failed.' : stripAnsi(stdout)),
    ).stdin?.end();
  });
}

/** What support asks for, or why there is none. */
export async function runOstrelDump(): Promise<string> {
  if (!canInvokeOstrelCli()) return 'Quorvel is not installed.';
  const { ok, output, error } = await runEngineCommand([...profileArgs(profileOrActive()), 'dump'], {
    timeoutMs: LIMIT_MS,
  });
  return maskSecrets(ok ? output : error);
}
