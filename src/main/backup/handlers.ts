import type { installChannels } from '../../bridge/channels/install.ts';
import type { Handlers } from '../../bridge/index.ts';
import type { EngineRuntimes } from '../install/index.ts';
import { captureRootLease } from '../roots/index.ts';
import { runOstrelBackup, runOstrelImport } from './backup.ts';
import { checkOpenClawExists, runClawMigrate } from './openclaw.ts';

interface BackupDeps {
  /** True while nobody may act on the data root. */
  rootUnavailable(): boolean;
  runtimes: EngineRuntimes;
  /** A backup has taken the place of a profile's conversations and settings. */
  imported(): void;
}

/** Answers the page's wishes to save a profile, and to bring in what was saved or what another program left. */
export function createBackupHandlers({ rootUnavailable, runtimes, imported }: BackupDeps) {
  const lease = () => captureRootLease(rootUnavailable);
  const everywhere = {
    'check-openclaw': checkOpenClawExists,
    'run-claw-migrate': {
      fromPage(caller) {
        const current = lease();
        return runClawMigrate((progress) => current() && caller.send('install-progress', progress));
      },
    },
    'run-quorvel-backup': (profile) => runOstrelBackup(profile),
    async 'run-quorvel-import'(archive, profile) {
      const outcome = await runOstrelImport(runtimes, lease(), archive, profile);
      if (outcome.success) imported();
      return outcome;
    },
  } satisfies Handlers<typeof installChannels>;
  return { everywhere };
}
