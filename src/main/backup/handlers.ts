import type { installChannels } from '../../bridge/channels/install.ts';
import type { Handlers } from '../../bridge/index.ts';
import { untilCommandEnds } from '../engine-files/index.ts';
import { captureRootLease } from '../roots/index.ts';
import { runOstrelBackup } from './backup.ts';
import { type ImportParts, inspectBackup, runOstrelImport } from './import.ts';
import { checkOpenClawExists, runClawMigrate } from './openclaw.ts';

interface BackupDeps extends ImportParts {
  /** True while nobody may act on the data root. */
  rootUnavailable(): boolean;
  /** A backup has taken the place of profiles' conversations and settings. */
  imported(): void;
}

/** Answers the page's wishes to save all profiles, and to bring in what was saved or what another program left. */
export function createBackupHandlers({ rootUnavailable, imported, ...parts }: BackupDeps) {
  const lease = () => captureRootLease(rootUnavailable);
  const everywhere = {
    'check-openclaw': checkOpenClawExists,
    'run-claw-migrate': {
      fromPage(caller) {
        const current = lease();
        return runClawMigrate((progress) => current() && caller.send('install-progress', progress));
      },
    },
    // Between two agents' commands, too, neither the engine nor the root may go.
    'run-quorvel-backup': () => untilCommandEnds(runOstrelBackup()),
    'inspect-backup': inspectBackup,
    async 'run-quorvel-import'(archive, profile, agreed) {
      const outcome = await untilCommandEnds(runOstrelImport(parts, lease(), archive, profile, agreed));
      if (outcome.success) imported();
      return outcome;
    },
  } satisfies Handlers<typeof installChannels>;
  return { everywhere };
}
