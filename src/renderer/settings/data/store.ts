import type { MaintenanceOutcome } from '../../../bridge/channels/install.ts';
import { t } from '../../i18n/index.ts';
import { refusalOf } from '../../refusal.ts';
import { readItem, rootScopedKey, writeItem } from '../../storage.ts';
import { raise } from '../../window-events.ts';
import type { Outcome, PaneScope } from '../outcome.tsx';
import { createPaneStore } from '../pane-store.ts';

const MIGRATION_DISMISSED_KEY = 'quorvel-migration-dismissed';

type Job = 'backup' | 'import' | 'migration';

/** A job is absent before its first run. */
interface DataState extends Partial<Record<Job, 'running' | Outcome>> {
  /** Where OpenClaw lies, while its migration is on offer. */
  openclawPath?: string;
  migrationLog?: string;
}

export function createDataStore({ profile, tell }: PaneScope) {
  const api = window.ostrelAPI;
  const { change, ...store } = createPaneStore<DataState>({});
  const dismissedKey = rootScopedKey(MIGRATION_DISMISSED_KEY);

  /** The reply says whether it worked, never the wording of a text. */
  async function run<Result>(
    job: Job,
    work: () => Promise<MaintenanceOutcome<Result>>,
    success: (result: Result) => Omit<Outcome, 'tone'>,
  ): Promise<void> {
    if (store.get()[job] === 'running') return;
    change({ [job]: 'running' });
    const reply = await work().catch(
      (failure) => ({ success: false, error: 'command-failed', reason: refusalOf(failure) }) as const,
    );
    const outcome: Outcome = reply.success
      ? { tone: 'ok', ...success(reply) }
      : { tone: 'bad', text: t(`install.maintenance.${reply.error}`), detail: reply.reason };
    change({ [job]: tell(outcome) });
  }

  return {
    ...store,
    async findOpenClaw(): Promise<void> {
      const found = await api.checkOpenClaw().catch(() => undefined); // then there is nothing to offer
      if (found?.path && readItem(dismissedKey) !== 'true') change({ openclawPath: found.path });
    },
    handleBackup: () =>
      run(
        'backup',
        () => api.runOstrelBackup(profile),
        ({ path }) => ({ text: t('settingsPanes.backupCreated'), detail: path }),
      ),
    /** `agree` is asked between the choice of the archive and its import. */
    async handleImport(agree: (archive: string) => Promise<boolean>): Promise<void> {
      const archive = await api.pickBackupArchive(t('settingsPanes.backupFile')).catch((failure) => {
        change({ import: { tone: 'bad', text: t('install.maintenance.command-failed'), detail: refusalOf(failure) } });
      });
      if (!archive || !(await agree(archive))) return;
      await run(
        'import',
        () => api.runOstrelImport(archive, profile),
        () => {
          raise('backup-imported', profile); // Its open tabs read again.
          return { text: t('settingsPanes.importComplete') };
        },
      );
    },
    async handleMigrate(): Promise<void> {
      change({ migrationLog: undefined });
      const off = api.onInstallProgress(({ log }) => change({ migrationLog: log }));
      await run(
        'migration',
        () => api.runClawMigrate(),
        () => ({ text: t('settingsPanes.migrationComplete') }),
      );
      off();
    },
    handleDismissMigration(): void {
      writeItem(dismissedKey, 'true');
      change({ openclawPath: undefined });
    },
  };
}
