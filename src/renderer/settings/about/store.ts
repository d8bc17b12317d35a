import type { PublicConnectionConfig } from '../../../shared/engine/connection.ts';
import { getCachedVersion, setCachedVersion } from '../../engine/index.ts';
import { t } from '../../i18n/index.ts';
import { rootScopedKey } from '../../storage.ts';
import { failed, type Outcome, type PaneScope } from '../outcome.tsx';
import { createPaneStore } from '../pane-store.ts';

const REPORTS = {
  doctor: { ask: () => window.ostrelAPI.runOstrelDoctor(), failure: 'settingsPanes.diagnosisFailed' },
  dump: { ask: () => window.ostrelAPI.runOstrelDump(), failure: 'settingsPanes.dumpFailed' },
};

export type ReportName = keyof typeof REPORTS;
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
}

const cacheKeyOf = ({ mode, remoteUrl, ssh }: PublicConnectionConfig) =>
  rootScopedKey(
    { local: mode, remote: `${mode}:${remoteUrl}`, ssh: `${mode}:${ssh.username}@${ssh.host}:${ssh.port}` }[mode],
  );

export function createAboutStore({ profile, tell }: PaneScope) {
  const api = window.ostrelAPI;
  const { change, ...store } = createPaneStore<AboutState>({ doctor: {}, dump: {} });
  let reads = 0;

  /** Each value shows as soon as it is there: the engine's own takes a process. */
  function load(connection: PublicConnectionConfig): void {
    const mine = ++reads;
    const cacheKey = cacheKeyOf(connection);
    change({ ostrelVersion: getCachedVersion(cacheKey) || undefined });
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
          if (mine === reads) change({ [name]: value ?? '' });
        });
    }
  }

  async function runReport(name: ReportName): Promise<void> {
    const { ask, failure: text } = REPORTS[name];
    change({ [name]: { running: true } });
    const report: Report = await ask().then(
      (text) => ({ text }),
      (failure) => ({ failure: tell(failed(t(text), failure)) }),
    );
    change({ [name]: report });
  }

  return { ...store, load, runReport };
}
