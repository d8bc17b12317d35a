import { existsSync, realpathSync } from 'node:fs';
import { ostrelCliArgs } from '../engine-files/index.ts';
import { enginePaths } from '../profile-paths/index.ts';
import { sameOwnershipPath } from './records/pid-record.ts';

/** The default profile has no name to give. */
export const gatewayCliCommandArgs = (profile: string, words: readonly string[]) =>
  profile === 'default' ? [...words] : ['--profile', profile, ...words];

/** What the interpreter is given to be the profile's gateway. */
export const gatewayArguments = (profile: string, platform?: NodeJS.Platform) =>
  ostrelCliArgs(gatewayCliCommandArgs(profile, ['gateway']), platform);

/** Nothing when the interpreter isn't there. */
export function realInterpreter(): string | undefined {
  try {
    return realpathSync(enginePaths.OSTREL_PYTHON);
  } catch {
    return undefined; // being replaced, or never installed
  }
}

/** Whether a live command line is exactly the one with which the application starts this profile's gateway. */
export function isGatewayCommandLine([program, ...given]: readonly string[], profile: string, real: string): boolean {
  const expected = gatewayArguments(profile);
  return (
    [enginePaths.OSTREL_PYTHON, real].some((path) => sameOwnershipPath(program, path)) &&
    given.length === expected.length &&
    given.every((word, index) => word === expected[index])
  );
}

/** Why no gateway can be started on this machine at all. */
export function getGatewaySpawnError(): string | undefined {
  const { OSTREL_PYTHON, OSTREL_REPO } = enginePaths;
  const missing = (what: string, path: string) =>
    `Cannot start the gateway because the ${what} was not found at ${path}. Install or repair Ostrel Agent, then try again.`;
  if (!existsSync(OSTREL_PYTHON)) return missing('Quorvel Python interpreter', OSTREL_PYTHON);
  return existsSync(OSTREL_REPO) ? undefined : missing('ostrel-agent repository', OSTREL_REPO);
}

export function canSpawnGateway(): boolean {
  const error = getGatewaySpawnError();
  if (error) console.error(`[gateway] ${error}`);
  return !error;
}
