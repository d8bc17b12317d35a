import type { DashboardStatus } from '../../../shared/dashboard/status.ts';
import { readTail } from '../../engine-files/index.ts';
import { redactInstallerText, setBackendSelfCheck } from '../../engine-state/index.ts';
import type { RootLease } from '../../roots/index.ts';
import { recordBackendStartup } from '../attempt-log/index.ts';
import { backendProgramPresent } from '../program.ts';
import { RunFailure } from '../run-failure.ts';
import { stageOf, type Tell } from './notices.ts';

const LAST_WORDS = 12;

/** Starts the active profile's server although the engine is being replaced. */
export type StartAfterReplacement = (current: RootLease) => Promise<DashboardStatus>;

/** Resolves when the engine in place has started a new server, which then stays in service. */
export async function requireBackendStartup(start: StartAfterReplacement, current: RootLease, tell: Tell) {
  if (!current()) throw new RunFailure('backend-startup-owner-changed');
  tell(stageOf('starting'));
  const present = backendProgramPresent();
  const problem = present ? await startupProblem(start, current) : ['The engine files are incomplete.'];
  if (!current()) throw new RunFailure('backend-startup-owner-changed');
  if (!problem) return recordBackendStartup(true);

  const lines = problem.map(redactInstallerText);
  setBackendSelfCheck(current, { startup: 'failed' });
  recordBackendStartup(false, lines.join('\n'));
  tell(stageOf('starting', `${lines.join('\n')}\n`));
  throw new RunFailure(present ? 'startup-failed' : 'program-missing', {
    ...(present && { reason: lines.at(-1) }),
    diagnostic: {
      phase: 'post-install',
      component: 'engine-startup',
      cause: present ? 'start-failed' : 'program-missing',
    },
  });
}

/** What went wrong, followed by the engine's own last words; nothing when it started. */
async function startupProblem(start: StartAfterReplacement, current: RootLease): Promise<string[] | undefined> {
  try {
    const { running, connection, error, logPath } = await start(current);
    // A server that ran before the replacement proves nothing.
    if (running && connection?.pid !== undefined && !connection.alreadyRunning) return undefined;
    const logged = logPath && !running ? (await readTail(logPath)).split('\n').filter((line) => line.trim()) : [];
    return [error || 'The engine was not seen to get ready.', ...logged.slice(-LAST_WORDS)];
  } catch (error) {
    return [error instanceof Error ? error.message : String(error)];
  }
}
