import type { InstallProgress, RunOutcome } from '../../../bridge/channels/install.ts';
import type { PublicConnectionConfig } from '../../../shared/engine/connection.ts';
import { getCachedVersion, setCachedVersion } from '../../engine/index.ts';
import { t } from '../../i18n/index.ts';
import { createLatest } from '../../latest.ts';
import { rootScopedKey } from '../../storage.ts';
import { failed, type Outcome, type PaneScope } from '../outcome.tsx';
import { createPaneStore } from '../pane-store.ts';

const REPORTS = {
  doctor: {
    ask: (profile?: string) => window.ostrelAPI.runOstrelDoctor(profile),
    failure: 'settingsPanes.diagnosisFailed',
  },
  dump: { ask: (profile?: string) => window.ostrelAPI.runOstrelDump(profile), failure: 'settingsPanes.dumpFailed' },
};

type ReportName = keyof typeof REPORTS;
export interface Report {
  running?: boolean;
  text?: string;
  failure?: Outcome;
}

/** A text is absent while it is being read, and empty when there is none. */
interface AboutState extends Record<ReportName, Report> {
  appVersion?: string;
  ostrelVersion?: string;
  engineRef?: string;
  ostrelHome?: string;
  /** Whether one is installed on this computer, whichever is connected. */
  engineIsHere?: boolean;
  sshUpdate?: 'running' | Outcome;
}

const cacheKeyOf = ({ mode, remoteUrl, ssh }: PublicConnectionConfig) =>
  rootScopedKey(
    { local: mode, remote: `${mode}:${remoteUrl}`, ssh: `${mode}:${ssh.username}@${ssh.host}:${ssh.port}` }[mode],
  );

/** `told` holds the engine's own last words: it may have found nothing newer. */
function updateOutcome(reply: RunOutcome, told?: InstallProgress): Outcome {
  if (!reply.success) {
    if (reply.error === 'update-unconfirmed')
      return { tone: 'warn', text: t('install.failures.update-unconfirmed'), detail: reply.reason };
    return {
      tone: 'bad',
      text: t(reply.error === 'installer-failed' ? 'remote.ssh.updateFailed' : 'settings.updateFailed'),
      detail: reply.reason || t(`install.failures.${reply.error}`),
    };
  }
  if (told?.notice) return { tone: 'warn', text: t(`install.notices.${told.notice}`), detail: told.log };
  return { tone: 'ok', text: t('remote.ssh.updateEnded'), detail: told?.detail };
}

export function createAboutStore({ profile, tell }: PaneScope) {
  const api = window.ostrelAPI;
  const { change, ...store } = createPaneStore<AboutState>({ doctor: {}, dump: {} });
  const reads = createLatest();
  /** Whose facts and reports are shown. */
  let engine: string | undefined;

  /** Each value shows as soon as it is there: the engine's own takes a process. */
  function load(connection: PublicConnectionConfig): void {
    const isNewest = reads.begin();
    const cacheKey = cacheKeyOf(connection);
    if (engine !== cacheKey) change({ doctor: {}, dump: {} });
    engine = cacheKey;
    change({ ostrelVersion: getCachedVersion(cacheKey) || undefined });
    void api.inspectInstallTarget().then(
      ({ state }) => change({ engineIsHere: state === 'update' }),
      () => {}, // Then none is offered to be asked.
    );
    const asked = {
      appVersion: api.getAppVersion(),
      ostrelVersion: api.getOstrelVersion(),
      engineRef: api.getEngineRef(),
      ostrelHome: api.getOstrelHome(profile),
    };
    for (const [name, answer] of Object.entries(asked)) {
      void answer
        .catch(() => null) // not to be had from this engine: shown as unknown
        .then((value) => {
          if (name === 'ostrelVersion' && value) setCachedVersion(cacheKey, value);
          if (isNewest()) change({ [name]: value ?? '' });
        });
    }
  }

  async function runReport(name: ReportName): Promise<void> {
    const { ask, failure: text } = REPORTS[name];
    const asked = engine;
    change({ [name]: { running: true } });
    const report: Report = await ask(profile).then(
      (text) => ({ text }),
      (failure) => ({ failure: tell(failed(t(text), failure)) }),
    );
    if (asked === engine) change({ [name]: report });
  }

  async function updateSshEngine(connection: PublicConnectionConfig): Promise<void> {
    change({ sshUpdate: 'running' });
    const isSameEngine = reads.join();
    let told: InstallProgress | undefined;
    const off = api.onInstallProgress((progress) => (told = progress));
    const outcome = await api.runOstrelUpdate().then(
      (reply) => updateOutcome(reply, told),
      (failure) => failed(t('settings.updateFailed'), failure),
    );
    off();
    change({ sshUpdate: tell(outcome) });
    // Else the connection was changed meanwhile, and its engine has been asked.
    if (isSameEngine()) load(connection);
  }

  return { ...store, load, runReport, updateSshEngine };
}
