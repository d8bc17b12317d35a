/** On Windows the interpreter that is started is a launcher, and its child is the gateway. This proves the two to be ours. */

import type { GatewayProcessPair } from '../../processes/index.ts';
import { enginePaths, profileHome } from '../../profile-paths/index.ts';
import { gatewayArguments, realInterpreter, sameInterpreter } from '../command.ts';
import { type GatewayPidRecord, sameOwnershipPath } from '../records/pid-record.ts';

/** What is known of the launcher from elsewhere. An inherited one has outlived its parent. */
interface LauncherAnchor {
  /**
   * Taken together with the start time, since a pid alone may be given to another process later.
   */
  pid: number;
  /**
   * Left out, the launcher's parent isn't checked at all.
   */
  parent?: number;
  startTime: number;
}

const samePath = (one: unknown, other: string) => sameOwnershipPath(one, other, 'win32');
const sameProgram = (one: unknown, other: string) => sameInterpreter(one, other, 'win32');

/** The first thing that is wrong with the pair; nothing when it is the profile's gateway. */
export function gatewayProcessPairMismatch(
  profile: string,
  record: GatewayPidRecord,
  pair: GatewayProcessPair,
  anchor: LauncherAnchor,
  reportArguments?: (row: object) => void,
): string | undefined {
  // Without a real interpreter path there is nothing to hold the launcher's program against, so no
  // check runs.
  const real = realInterpreter();
  if (!real) return 'launcher-exe-unavailable';
  const { launcher, runtime, baseExecutable, desktopSession } = pair;
  const { OSTREL_HOME } = enginePaths;

  // Reports as a side effect, and only when its check is reached: a pair that fails earlier, say
  // by its session, leaves no row, and a launcher with wrong arguments keeps the runtime's from
  // being looked at.
  function wasGivenTheCommand(processRole: 'launcher' | 'runtime'): boolean {
    // `real` is set by now, but its narrowed type doesn't reach into a function declaration, hence
    // the fallback.
    const mismatch = argumentMismatch(pair, processRole, gatewayArguments(profile, 'win32'), real ?? '');
    if (mismatch) reportArguments?.({ processRole, launcherPid: anchor.pid, runtimePid: record.pid, ...mismatch });
    return !mismatch;
  }

  // The order matters: entries come in the order written and the first failure is the answer, so a
  // value is proved usable before others are compared with it, as the desktop session is before
  // both sessions. Each check is a function, so later ones don't run after a failure. The
  // launcher's home must be the root itself, while the runtime's may also be the profile's.
  const checks: Record<string, () => boolean> = {
    'launcher-pid-mismatch': () => launcher.pid === anchor.pid,
    'launcher-parent-mismatch': () => anchor.parent === undefined || launcher.parent === anchor.parent,
    'launcher-start-mismatch': () => launcher.startTime === anchor.startTime,
    'runtime-pid-mismatch': () => runtime.pid === record.pid,
    'runtime-parent-mismatch': () => runtime.parent === launcher.pid,
    'runtime-start-mismatch': () => runtime.startTime === record.start_time,
    'runtime-start-invalid': () => Number.isSafeInteger(runtime.startTime),
    'runtime-before-launcher': () => runtime.startTime >= launcher.startTime,
    'desktop-session-invalid': () => Number.isSafeInteger(desktopSession) && desktopSession >= 0,
    'launcher-session-mismatch': () => launcher.session === desktopSession,
    'runtime-session-mismatch': () => runtime.session === desktopSession,
    'launcher-exe-mismatch': () => sameProgram(launcher.exe, real),
    'base-executable-invalid': () => typeof baseExecutable === 'string' && baseExecutable !== '',
    'runtime-exe-mismatch': () => sameProgram(runtime.exe, baseExecutable),
    'launcher-root-mismatch': () => samePath(launcher.home, OSTREL_HOME),
    'runtime-root-mismatch': () => [OSTREL_HOME, profileHome(profile)].some((home) => samePath(runtime.home, home)),
    'launcher-argv-mismatch': () => wasGivenTheCommand('launcher'),
    'runtime-argv-mismatch': () => wasGivenTheCommand('runtime'),
  };
  return Object.entries(checks).find(([, passes]) => !passes())?.[0];
}

/** Tells where a command line differs without repeating any of it: the row goes into the log. */
function argumentMismatch(pair: GatewayProcessPair, role: 'launcher' | 'runtime', expected: string[], real: string) {
  const given: unknown = pair[role].argv;
  const argvIsArray = Array.isArray(given);
  // Anything but an array counts as an empty command line, so the comparisons below need no case
  // of their own for it.
  const argv: unknown[] = argvIsArray ? given : [];
  // One more than the arguments, for the program in front.
  const expectedCount = expected.length + 1;
  const program = {
    argv0MatchesRealpath: sameProgram(argv[0], real),
    argv0MatchesManaged: sameProgram(argv[0], enginePaths.OSTREL_PYTHON),
    argv0MatchesBase: sameProgram(argv[0], pair.baseExecutable),
  };
  // The launcher names its child as it likes.
  const isProgram =
    role === 'runtime' ? typeof argv[0] === 'string' && argv[0] !== '' : Object.values(program).includes(true);
  const extraArguments = argv.length > expectedCount;
  // Counts in positions of `argv`, where the program has 0. If the fourth expected word differs,
  // `findIndex` gives 3 and this 4; if none does, -1 becomes 0. A word missing from a short
  // command line differs, too.
  const differing = expected.findIndex((word, index) => argv[index + 1] !== word) + 1;
  // Null when the arguments agree in full, even if the program is wrong.
  const index = differing || (extraArguments ? expectedCount : null);

  // The first that applies is told. A command line that is too short is a matter of `count`,
  // though it has a differing argument as well.
  const reasons = {
    'not-array': !argvIsArray,
    count: argv.length !== expectedCount,
    argv0: !isProgram,
    argument: differing > 0,
  };
  const reason = Object.entries(reasons).find(([, applies]) => applies)?.[0];
  if (!reason) return undefined;
  return {
    reason,
    argvIsArray,
    actualCount: argvIsArray ? argv.length : null,
    expectedCount,
    ...program,
    firstArgumentDifferenceIndex: index,
    actualType: typeName(index === null ? undefined : argv[index]),
    expectedType: index !== null && index < expectedCount ? 'string' : 'missing',
    extraArguments,
  };
}

/**
 * `typeof` would call both null and an array an object.
 */
function typeName(value: unknown): string {
  if (value === undefined) return 'missing';
  if (value === null) return 'null';
  return Array.isArray(value) ? 'array' : typeof value;
}
