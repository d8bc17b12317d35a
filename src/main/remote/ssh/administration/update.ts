import type { InstallProgress, installChannels, RunOutcome } from '../../../../bridge/channels/install.ts';
import type { Handlers } from '../../../../bridge/index.ts';
import { getConnectionConfig } from '../../../engine-files/index.ts';
import { compatibilityWarning } from '../../../engine-patch/index.ts';
import { redactInstallerText } from '../../../engine-state/index.ts';
import { sshHost } from '../current.ts';
import { sshRunEngine } from '../engine-command.ts';
import { lastLine } from '../line/words.ts';
import { ensureSshDashboardCompatibility } from '../patch.ts';

const UPDATE_MS = 20 * 60_000;
const RUNNING = 'Running ostrel update over SSH...';
const NEEDS_ATTENTION = 'Dashboard compatibility check needs attention.';

type Tell = (progress: Pick<InstallProgress, 'detail' | 'log' | 'notice'>) => void;

async function update(tell: Tell, current: () => boolean): Promise<RunOutcome> {
  const { line, gateways } = sshHost();
  tell({ detail: RUNNING, log: `${RUNNING}\n` });
  const { ok, output, error } = await sshRunEngine(line, ['update'], UPDATE_MS);
  if (!current()) return { success: false, error: 'root-locked' };
  if (!ok) return { success: false, error: 'installer-failed', reason: redactInstallerText(lastLine(error || output)) };
  tell({ detail: redactInstallerText(lastLine(output)), log: redactInstallerText(output) });
  // The update may have replaced the patched file. A gateway that is older than it is restarted once it rests.
  const mayPatch = getConnectionConfig().sshChatTransport !== 'legacy';
  const warning = mayPatch && compatibilityWarning(await ensureSshDashboardCompatibility(line));
  if (warning)
    tell({ notice: 'patch-failed', detail: NEEDS_ATTENTION, log: `Dashboard compatibility warning: ${warning}\n` });
  await gateways.target(undefined, { fresh: true });
  return current() ? { success: true } : { success: false, error: 'root-locked' };
}

/** The engine on the host updates itself, from the source that it knows. The one on this machine stays as it is. */
export function createSshUpdateHandlers(captureContext: () => () => boolean) {
  let isUnderWay = false;
  return {
    'run-quorvel-update': {
      async fromPage(caller): Promise<RunOutcome> {
        if (isUnderWay) return { success: false, error: 'backend-update-in-progress' };
        const current = captureContext();
        const tell: Tell = (progress) => {
          if (!current() || caller.gone) return;
          caller.send('install-progress', {
            step: 1,
            totalSteps: 1,
            title: 'Updating remote Ostrel Agent',
            ...progress,
          });
        };
        isUnderWay = true;
        try {
          return await update(tell, current);
        } catch (error) {
          return { success: false, error: 'unexpected', reason: (error as Error).message };
        } finally {
          isUnderWay = false;
        }
      },
    },
  } satisfies Handlers<typeof installChannels>;
}
