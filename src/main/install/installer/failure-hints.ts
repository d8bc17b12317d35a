import type { RunFailureCode } from '../../../shared/engine/update.ts';
import { FULL_DISK } from '../../../shared/full-disk.ts';

const HINTS: [line: RegExp, cause: RunFailureCode][] = [
  [/^QUORVEL_INSTALL_BLOCKED kind=denied component=bundled-install-script$/, 'script-denied'],
  [/^QUORVEL_INSTALL_BLOCKED kind=missing component=python$/, 'no-python'],
  [/^QUORVEL_INSTALL_BLOCKED kind=busy component=installer$/, 'installer-busy'],
  [/^QUORVEL_INSTALL_BLOCKED kind=damaged component=payload$/, 'payload-damaged'],
  [FULL_DISK, 'disk-full'],
];
const GIT_STAGE = /\[git-stage\] role=(?<role>\w+) phase=(?<phase>[\w.-]+)\s(?:.*\s)?exit=(?<exit>na|-?\d+)(?=\s|$)/;

/** Finds the lines of an installer's output that say why it failed, where its exit code doesn't. */
export function createFailureHints(platform: NodeJS.Platform) {
  let first: RunFailureCode | undefined;
  let [probing, gitMissing] = [false, false];

  return {
    read(line: string): void {
      first ??= HINTS.find(([pattern]) => pattern.test(line))?.[1];
      const stage = platform === 'win32' ? GIT_STAGE.exec(line)?.groups : undefined;
      if (!stage) return;
      if (stage.role !== 'candidate') {
        probing = false;
      } else if (stage.phase === 'target.started') {
        [probing, gitMissing] = [true, false];
      } else if (stage.phase === 'target.exited' && probing) {
        [probing, gitMissing] = [false, stage.exit === '127'];
      }
    },
    cause: (): RunFailureCode | undefined => first ?? (gitMissing ? 'git-missing' : undefined),
  };
}
