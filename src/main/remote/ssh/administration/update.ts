import type { InstallProgress, installChannels, RunOutcome } from '../../../../bridge/channels/install.ts';
import type { Handlers } from '../../../../bridge/index.ts';
import { getConnectionConfig } from '../../../engine-files/index.ts';
import { compatibilityWarning } from '../../../engine-patch/index.ts';
import { redactInstallerText } from '../../../engine-state/index.ts';
import { RemoteError } from '../../failure.ts';
import { sshHost } from '../current.ts';
import { engineResult, type SshEngineResult, WITH_COMMAND_LINE } from '../engine-command.ts';
import { UPDATE_MARK } from '../gateway-program.ts';
import { lastLine } from '../line/words.ts';
import { ensureSshDashboardCompatibility } from '../patch.ts';

const UPDATE_MS = 20 * 60_000;
const LINE_LOST = ['unreachable', 'timeout', 'connection-changed'];
const RUNNING = 'Running ostrel update over SSH...';
const NEEDS_ATTENTION = 'Dashboard compatibility check needs attention.';

/** It goes on when the line is lost, so the host itself keeps a second one away, and tells its gateways of the first. */
const UPDATE = `${WITH_COMMAND_LINE}
import fcntl, pathlib
mark = pathlib.Path("${UPDATE_MARK}").expanduser()
mark.parent.mkdir(parents=True, exist_ok=True)
try:
    fcntl.flock(os.open(mark.parent, os.O_RDONLY), fcntl.LOCK_EX | fcntl.LOCK_NB)
except BlockingIOError:
    print('"busy"')
    sys.exit()
result = outcome(["update"])
if result and result["ok"]:
    mark.touch()
print(json.dumps(result))
`;

type Tell = (progress: Pick<InstallProgress, 'detail' | 'log' | 'notice'>) => void;

async function update(tell: Tell): Promise<RunOutcome> {
  const { line, gateways } = sshHost();
  tell({ detail: RUNNING, log: `${RUNNING}\n` });
  await line.python('print(1)'); // On a host that can't be reached at all, nothing has begun.
  // An engine that can't say may need the update for that.
  const isAtWork = await gateways.runs().catch(() => true);
  const reply = await line.python<SshEngineResult | 'busy' | null>(UPDATE, null, UPDATE_MS).catch((failure) => {
    if (failure instanceof RemoteError && LINE_LOST.includes(failure.code)) return failure;
    throw failure;
  });
  if (reply instanceof RemoteError) return { success: false, error: 'update-unconfirmed', reason: reply.message };
  if (reply === 'busy') return { success: false, error: 'backend-update-in-progress' };
  const { ok, output, error } = engineResult(line, reply);
  if (!ok) return { success: false, error: 'installer-failed', reason: redactInstallerText(lastLine(error || output)) };
  tell({ detail: redactInstallerText(lastLine(output)), log: redactInstallerText(output) });
  // The update may have replaced the patched file.
  const mayPatch = getConnectionConfig().sshChatTransport !== 'legacy';
  const warning = mayPatch && compatibilityWarning(await ensureSshDashboardCompatibility(line));
  if (warning) {
    const log = `Dashboard compatibility warning: ${redactInstallerText(warning)}\n`;
    tell({ notice: 'patch-failed', detail: NEEDS_ATTENTION, log });
  }
  gateways.forgetAll();
  if (!isAtWork || (await gateways.isStopped())) return { success: true };
  const { awaitsRestart } = await gateways.target(undefined, { fresh: true });
  if (awaitsRestart && !warning) tell({ notice: 'gateway-not-restarted', detail: '', log: '' });
  return { success: true };
}

/** The engine on the host updates itself, from the source that it knows. The one on this machine stays as it is. */
export function createSshUpdateHandlers(captureContext: () => () => boolean) {
  return {
    'run-quorvel-update': {
      async fromPage(caller): Promise<RunOutcome> {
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
        try {
          const outcome = await update(tell);
          return current() ? outcome : { success: false, error: 'root-locked' };
        } catch (error) {
          return { success: false, error: 'unexpected', reason: (error as Error).message };
        }
      },
    },
  } satisfies Handlers<typeof installChannels>;
}
