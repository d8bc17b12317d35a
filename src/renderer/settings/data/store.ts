/*
 * Runs the backup, import and migration jobs of one profile and keeps for each whether it runs or
 * how it ended. Each goes through `run`, which turns replies, failures and cancellations into that
 * state. An import also passes through the window's shared import store, which lets one run at a
 * time and puts the question to the user.
 */
import type { AgentFailure, MaintenanceFailure, MaintenanceOutcome } from '../../../bridge/channels/install.ts';
import { gapAfter, joined, t } from '../../i18n/index.ts';
import { nameInQuitQuestion } from '../../quitting/index.ts';
import { refusalOf } from '../../refusal.ts';
import { readItem, rootScopedKey, writeItem } from '../../storage.ts';
import { raise } from '../../window-events.ts';
import type { Outcome, PaneScope } from '../outcome.tsx';
import { createPaneStore } from '../pane-store.ts';
import type { Importing } from './importing.ts';

const MIGRATION_DISMISSED_KEY = 'quorvel-migration-dismissed';

type Job = 'backup' | 'import' | 'migration';

/** A job is absent before its first run. */
interface DataState extends Partial<Record<Job, 'running' | Outcome>> {
  /** Where OpenClaw lies, while its migration is on offer. */
  openclawPath?: string;
  migrationLog?: string;
}

/**
 * A named `work` wins over the general error, and the reason is passed on as it came, as detail.
 */
const wordsOf = ({ error, reason, work }: MaintenanceFailure) => ({
  text: t(work ? `install.agentWork.${work}` : `install.maintenance.${error}`),
  detail: reason,
});

/** Until it has ended, the question before Quorvel ends names it. */
function cutOffByQuitting<Reply>(job: Job, work: Promise<Reply>): Promise<Reply> {
  // The words are made by a function, so they are looked up when the question is asked, not when
  // the job starts.
  const forget = nameInQuitQuestion(() => ({ text: t(`settingsPanes.cutOff.${job}`) }));
  return work.finally(forget);
}

/** Some agents made it and others didn't. */
function withFailures(whole: Outcome, partly: string, failures: AgentFailure[]): Outcome {
  if (failures.length === 0) return whole;
  const reasons = failures.map((failure) => {
    const { text, detail } = wordsOf(failure);
    return t('settingsPanes.ofAgent', undefined, { agent: failure.agent, reason: joined(text, detail) });
  });
  // The note of the whole outcome survives, while its tone and text give way. Two failed agents
  // and a path give "first · second · path"; a missing detail is filtered out and leaves no stray
  // separator.
  return { ...whole, tone: 'warn', text: partly, detail: [...reasons, whole.detail].filter(Boolean).join(' · ') };
}

export function createDataStore({ profile, tell }: PaneScope, importing: Importing) {
  const api = window.ostrelAPI;
  const { change, ...store } = createPaneStore<DataState>({});
  const dismissedKey = rootScopedKey(MIGRATION_DISMISSED_KEY);

  /** The reply says whether it worked, never the wording of a text. Without one, the user called it off. */
  async function run<Result>(
    job: Job,
    work: () => Promise<MaintenanceOutcome<Result> | undefined>,
    success: (result: Result) => Outcome,
  ): Promise<void> {
    // The state is set before anything is awaited, so a second press finds the job running and
    // does nothing.
    if (store.get()[job] === 'running') return;
    change({ [job]: 'running' });
    // A rejected call becomes an ordinary failed reply, so that the job doesn't stay "running" and
    // callers can go on to their own tidying up.
    const reply = await work().catch(
      (failure) => ({ success: false, error: 'command-failed', reason: refusalOf(failure) }) as const,
    );
    if (!reply) return change({ [job]: undefined });
    change({ [job]: tell(reply.success ? success(reply) : { tone: 'bad', ...wordsOf(reply) }) });
  }

  return {
    ...store,
    async findOpenClaw(): Promise<void> {
      const found = await api.checkOpenClaw().catch(() => undefined); // then there is nothing to offer
      // A dismissal is remembered in storage, so an installation that is still there isn't offered
      // again.
      if (found?.path && readItem(dismissedKey) !== 'true') change({ openclawPath: found.path });
    },
    handleBackup: () =>
      run(
        'backup',
        () => cutOffByQuitting('backup', api.runOstrelBackup()),
        ({ path, failures }) =>
          withFailures(
            { tone: 'ok', text: t('settingsPanes.backupCreated'), detail: path, note: t('settingsPanes.backupHolds') },
            t('settingsPanes.backupPartly'),
            failures,
          ),
      ),
    async handleImport(): Promise<void> {
      // Checked before the file picker opens, since `importing.run` would drop the chosen archive
      // without a word. It checks again itself, because another import may begin while the picker
      // is open.
      if (importing.get().isRunning) return;
      const archive = await api.pickBackupArchive(t('settingsPanes.backupFile')).catch((failure) => {
        change({ import: { tone: 'bad', text: t('install.maintenance.command-failed'), detail: refusalOf(failure) } });
      });
      // Reached without an archive both when none was picked and when picking failed; in the
      // second case the outcome is already set.
      if (!archive) return;
      await importing.run(() =>
        run(
          'import',
          async () => {
            const inspected = await api.inspectBackup(archive, profile);
            // A failed inspection is returned as the job's reply, so `run` words it and no
            // question is asked.
            if (!inspected.success) return inspected;
            // The differences serve only to inform the user. The rest of the question goes along
            // with the import as what was agreed to.
            const { differences: _, ...agreed } = inspected.question;
            const isAgreed = await importing.ask(archive, inspected.question);
            // Only the import itself is named when quitting, not the wait for an answer. A refusal
            // gives undefined, which `run` takes as called off, clearing the job without a
            // message.
            return isAgreed ? cutOffByQuitting('import', api.runOstrelImport(archive, profile, agreed)) : undefined;
          },
          ({ agents, failures, active, paused }) => {
            raise('backup-imported', { profiles: agents, active }); // Their open tabs read again.
            const comma = t('settingsPanes.importQuestion.comma');
            // Without paused schedules this is undefined or empty, and the sentence about them is
            // left out.
            const schedules = paused?.join(comma + gapAfter(comma));
            const detail = schedules && t('settingsPanes.importPaused', undefined, { schedules });
            const whole: Outcome = { tone: 'ok', text: t('settingsPanes.importComplete'), detail };
            return withFailures(whole, t('settingsPanes.importPartly'), failures);
          },
        ),
      );
    },
    async handleMigrate(): Promise<void> {
      change({ migrationLog: undefined });
      // Subscribed before the migration starts, so that its first progress isn't missed. Each
      // report replaces the text shown before.
      const off = api.onInstallProgress(({ log }) => change({ migrationLog: log }));
      await run(
        'migration',
        () => cutOffByQuitting('migration', api.runClawMigrate()),
        () => ({ tone: 'ok', text: t('settingsPanes.migrationComplete') }),
      );
      // Reached after a failed migration too, because `run` turns the rejection into an outcome;
      // otherwise the listener would outlive the job.
      off();
    },
    handleDismissMigration(): void {
      writeItem(dismissedKey, 'true');
      change({ openclawPath: undefined });
    },
  };
}
