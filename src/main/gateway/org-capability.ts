import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { ORG_RUNTIME_POLICY_CAPABILITY, ORG_RUNTIME_POLICY_UNAVAILABLE } from '../cloud/index.ts';
import { HIDDEN_SUBPROCESS_OPTIONS } from '../processes/index.ts';

const PROBE = `
import importlib.util, sys
spec = importlib.util.spec_from_file_location("quorvel_policy_probe", sys.argv[1])
module = importlib.util.module_from_spec(spec)
spec.loader.exec_module(module)
sys.exit(0 if module.ORG_RUNTIME_POLICY_CAPABILITY == sys.argv[2] else 1)
`;

/** Rejects unless the installed engine keeps the rules under which an organisation pays. Nothing of the user's leaks in. */
export async function requireInstalledOrgGatewayCapability(python: string, checkout: string): Promise<void> {
  const policy = join(checkout, 'agent', 'org_runtime_policy.py');
  const kept = ['SystemRoot', 'SYSTEMROOT', 'WINDIR'].filter((name) => process.env[name]);
  try {
    await promisify(execFile)(python, ['-I', '-S', '-c', PROBE, policy, ORG_RUNTIME_POLICY_CAPABILITY], {
      ...HIDDEN_SUBPROCESS_OPTIONS,
      cwd: checkout,
      env: Object.fromEntries(kept.map((name) => [name, process.env[name]])),
      timeout: 30_000, // a slow computer reads the interpreter first
      killSignal: 'SIGKILL',
    });
  } catch (cause) {
    throw new Error(ORG_RUNTIME_POLICY_UNAVAILABLE, { cause });
  }
}
